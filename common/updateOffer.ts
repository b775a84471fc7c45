/** A newer version of the program, as the chat window offers it. */
export interface UpdateOffer {
  latestVersion: string;
  notes: string;
  /** It can be installed from here; else it is downloaded. */
  signed: boolean;
}

export interface InstallOutcome {
  /** "squirrel": the desktop installs it and starts the program again. */
  strategy: "squirrel" | "download" | "open" | "none";
  installed?: true;
  /** Of the downloaded file. */
  path?: string;
  url?: string;
  error?: string;
  /** There is nothing newer. */
  upToDate?: true;
}
