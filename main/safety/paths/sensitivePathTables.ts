/** Where credentials are known to lie. Names are in lower case. */

const browserProfile = "a browser profile (cookies and saved logins)";

/** Folder names; what is below them is theirs. */
export const dangerFolders: Record<string, string> = {
  ".ssh": "SSH keys",
  ".aws": "AWS credentials",
  ".gnupg": "GnuPG keyring",
  ".gpg": "GnuPG keyring",
  ".password-store": "a password store",
  ".putty": "SSH keys",
  ".azure": "Azure credentials",
  ".keychains": "a keychain",
  keychains: "a keychain",
  ".morvane": "Mivo's own credentials",
};

const browserFolders = [
  ".config/google-chrome",
  ".mozilla/firefox",
  "library/application support/google/chrome",
  "library/application support/chromium",
  "library/application support/bravesoftware",
  "library/application support/microsoft edge",
  "library/application support/firefox",
  "library/safari",
  "appdata/local/google/chrome/user data",
  "appdata/roaming/mozilla/firefox",
];

/** Pieces of a path, wherever they stand in it. */
export const dangerParts: [part: string, what: string][] = [
  [".config/gcloud", "Google Cloud credentials"],
  [".config/rclone", "rclone remote credentials"],
  [".local/share/keyrings", "the desktop keyring"],
  [".databricks/token", "a Databricks token"],
  [".snowflake/config", "Snowflake credentials"],
  [".ansible/vault_pass", "an Ansible vault password"],
  [".m2/settings.xml", "Maven repository credentials"],
  [".gradle/gradle.properties", "Gradle signing and repository credentials"],
  // Also as the program kept it when it couldn't read it.
  ["morvane-mivo/settings.", "Mivo's own settings, with its keys"],
  ...browserFolders.map((part): [string, string] => [part, browserProfile]),
];

export const dangerNames: Record<string, string> = {
  netrc: "stored login credentials",
  _netrc: "stored login credentials",
  pgpass: "stored database passwords",
  "git-credentials": "stored Git credentials",
  dockercfg: "stored registry credentials",
  "vault-token": "a Vault token",
  vault_pass: "an Ansible vault password",
  "my.cnf": "a MySQL password",
  credentials: "stored credentials",
  environ: "the environment of a process",
  cookies: "browser cookies",
  "cookies.sqlite": "browser cookies",
  "cookies.binarycookies": "browser cookies",
  "login data": "saved browser logins",
  "logins.json": "saved browser logins",
  "signons.sqlite": "saved browser logins",
  "key3.db": "a browser's login-encryption key",
  "key4.db": "a browser's login-encryption key",
};

export const dangerNamePatterns: [pattern: RegExp, what: string][] = [
  [/^id_(?:rsa|dsa|ecdsa|ed25519)(?:-.*)?$/, "an SSH private key"],
  [/^netrc(?:\.(?:bak|old|orig|save|local|backup))?$/, "stored login credentials"],
  [/\.(?:p12|pfx|jks|keystore|p8|ppk|kdbx|keychain|keychain-db)$/, "private key or keystore material"],
  [/^credentials\.(?:json|yaml|yml|ini|csv|toml)$/, "stored credentials"],
];

export const promptFolders: Record<string, string> = {
  ".kube": "cluster credentials",
  ".docker": "registry credentials",
};

const shellHistory = "shell history, which often contains pasted secrets";
const terraformState = "Terraform state, which stores resource secrets in clear text";

export const promptNames: Record<string, string> = {
  npmrc: "an npm auth token",
  pypirc: "PyPI credentials",
  terraformrc: "Terraform credentials",
  bash_history: shellHistory,
  zsh_history: shellHistory,
  sh_history: shellHistory,
  python_history: shellHistory,
  psql_history: shellHistory,
  mysql_history: shellHistory,
  node_repl_history: shellHistory,
  "terraform.tfstate": terraformState,
  "terraform.tfstate.backup": terraformState,
};

/** Folders whose file names alone tell something. */
export const listedFolders: Record<string, string> = {
  ".password-store": "a password store, where each filename names an account",
  ".gnupg": "a GnuPG keyring",
  ".keychains": "a keychain",
};

export const listedParts: [part: string, what: string][] = [
  [".local/share/keyrings", "the desktop keyring"],
  ...browserFolders.map((part): [string, string] => [
    part,
    "a browser profile, where the names reveal profiles and extensions",
  ]),
];

/** Where they lie in the home folder, for those who look through all of it. */
export const credentialPlaces: readonly string[] = [
  ...[...Object.keys(dangerFolders), ...Object.keys(promptFolders)],
  ...dangerParts.map(([part]) => part),
  ...[...Object.keys(dangerNames), ...Object.keys(promptNames), "env", "config/gh/hosts.yml"].map(
    (name) => `.${name}`,
  ),
  ...[".config", "Library/Application Support", "AppData/Roaming"].map(
    (folder) => `${folder}/morvane-mivo/settings.json`,
  ),
];
