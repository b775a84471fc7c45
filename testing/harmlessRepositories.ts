const report = { concern: "", contentsConcern: "", remoteConcern: "", isTop: true, gitFolder: "" };

/** Repositories as the command gate gets them, of which git says nothing bad. */
export function harmlessRepositories(folders: readonly string[]) {
  return new Map(folders.map((folder) => [folder, report]));
}
