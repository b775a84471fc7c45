/** Arguments that several tools have in common, as the model is told of them. */
const text = (description: string) => ({ type: "string", description });

export const repositoryArgument = text(
  "Absolute path inside the repository. Omit to use the working directory.",
);
export const repositoryPathArgument = text("Absolute repository path. Omit to use the working directory.");
/** Where a branch may be named as well. */
export const anyPullArgument = text("PR number, URL, or branch. Omit to use the current branch's PR.");
export const pullArgument = text("PR number or URL. Omit to use the PR for the current branch.");
