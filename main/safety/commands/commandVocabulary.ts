/** What is known of programs whose first words name an operation. */

export type KeyProgram =
  "git" | "gh" | "docker" | "kubectl" | "npm" | "pnpm" | "yarn" | "cargo" | "go" | "brew" | "pip" | "pip3";

/** The words of a list, which may go over several lines. */
export const words = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/).filter(Boolean));

/** The same for keys, which have blanks in them and commas between them. */
export const keys = (text: string): ReadonlySet<string> => new Set(text.split(/,\s*/));

/**
 * Options as getopt reads them. A word names letters, or one option that begins with a hyphen. Behind one, ":" takes a
 * value, attached or as the next word; "_" takes a number or the next word, and "?" has its value attached or none.
 */
export function optionsOf(text: string): Map<string, string> {
  const options = new Map<string, string>();
  for (const word of words(text)) {
    const [, name = "", kind = ""] = /^(.*?)([:_?]?)$/.exec(word) ?? [];
    if (/^-.*:/.test(name)) throw new Error(`no blank between the options in ${word}`);
    if (name.startsWith("-")) options.set(name, kind);
    else for (const [, letter = "", of = ""] of word.matchAll(/(.)([:_?]?)/g)) options.set(`-${letter}`, of);
  }
  return options;
}

const pipOptions = optionsOf(
  `--proxy: --cert: --client-cert: --log: --python: --timeout: --retries: --exists-action: --cache-dir: -q --quiet -v
   --verbose --no-cache-dir --disable-pip-version-check --version --help -h`,
);

/** Options that may stand before the operation. */
export const globalOptions: Record<KeyProgram, ReadonlyMap<string, string>> = {
  git: optionsOf(
    `-C: -c: --git-dir: --work-tree: --namespace: --exec-path: --config-env: --super-prefix: --attr-source: -P --paginate
     --no-pager --bare --no-replace-objects --literal-pathspecs --glob-pathspecs --noglob-pathspecs --icase-pathspecs
     --no-optional-locks --version --help -h`,
  ),
  gh: optionsOf("-R: --repo: --hostname: --help -h --version"),
  docker: optionsOf(
    `-H: --host: --context: --config: --log-level: -l: --tlscacert: --tlscert: --tlskey: -D --debug --tls --tlsverify
     --version -v --help`,
  ),
  kubectl: optionsOf(
    `-n: --namespace: --context: --cluster: --kubeconfig: --user: --server: -s: --token: --as: --as-group:
     --request-timeout: --cache-dir: --client-certificate: --client-key: --certificate-authority: --log-flush-frequency:
     -v: --v: --insecure-skip-tls-verify --warnings-as-errors --help -h`,
  ),
  npm: optionsOf(
    `-C: --prefix: -w: --workspace: --registry: --userconfig: --globalconfig: -g --global --silent -s -ws --workspaces
     --json --long --help -h`,
  ),
  pnpm: optionsOf(
    `-C: --dir: --workspace-dir: --filter: -F: --registry: --config: --reporter: -r --recursive -w --workspace-root
     --silent --help -h`,
  ),
  yarn: optionsOf(
    "--cwd: --registry: --use-yarnrc: --cache-folder: --modules-folder: --silent --verbose --help -h --version",
  ),
  cargo: optionsOf(
    "-Z: --config: --color: --manifest-path: -q --quiet --offline --frozen --locked --version -V --help -h",
  ),
  go: optionsOf("-C: --help -h"),
  brew: optionsOf("-q --quiet -v --verbose -d --debug --version --help -h"),
  pip: pipOptions,
  pip3: pipOptions,
};

export function isKeyProgram(word: string): word is KeyProgram {
  return Object.hasOwn(globalOptions, word);
}

const pipOperations = words(
  "install uninstall list show freeze download check search wheel hash debug inspect help",
);

/** Plain operations. Any other operation word of these programs is a group with a further one behind it. */
const programOperations: Partial<Record<KeyProgram, ReadonlySet<string>>> = {
  git: words(
    `status log diff show add commit push pull fetch clone checkout switch restore merge rebase reset revert branch tag
     blame shortlog describe rev-parse rev-list ls-files ls-remote ls-tree cat-file grep cherry-pick cherry apply am
     archive clean mv rm init gc fsck count-objects whatchanged for-each-ref symbolic-ref update-ref update-index
     diff-tree diff-index name-rev merge-base check-ignore verify-commit verify-tag format-patch version help`,
  ),
  gh: words("browse status version help completion api"),
  docker: words(
    `ps images logs build pull push start stop restart rm rmi inspect top stats version info events port diff cp commit
     save load tag login logout search attach kill pause unpause rename update wait export import history init`,
  ),
  kubectl: words(
    `get describe logs delete apply edit port-forward top explain api-resources api-versions cluster-info version cordon
     drain uncordon scale expose patch label annotate wait diff cp attach proxy taint replace autoscale help`,
  ),
  cargo: words(
    `build check test bench clean doc fmt clippy tree metadata search add remove update publish install uninstall init
     new version verify-project vendor fetch package login logout generate-lockfile locate-project pkgid help`,
  ),
  go: words("build test vet fmt list version get install generate clean doc fix bug help"),
  brew: words(
    `list ls info search outdated doctor config deps uses home log cleanup update upgrade install uninstall reinstall
     untap pin unpin link unlink leaves missing help`,
  ),
  pip: pipOperations,
  pip3: pipOperations,
};

/** Groups. Any other operation word of these programs is plain. */
const operationGroups: Partial<Record<KeyProgram, ReadonlySet<string>>> = {
  npm: words(
    `run run-script exec explore cache config team org token pkg dist-tag access profile audit hook owner version set get
     completion`,
  ),
  pnpm: words("run exec dlx recursive multi m store config cache env licenses patch version workspace"),
  yarn: words(
    `run exec dlx global owner tag team licenses constraints cache config workspace workspaces policies plugin set npm
     version node`,
  ),
};

/** Whether an operation word only names a group of further operations. */
export function takesSubOperation(program: string, word: string): boolean {
  if (word.startsWith("-") || !isKeyProgram(program)) return false;
  const groups = operationGroups[program];
  return groups ? groups.has(word) : !programOperations[program]?.has(word);
}

/** Groups whose next word is a name that decides what runs. */
export const opaqueGroups = keys(
  "yarn workspace, brew tap, docker run, docker exec, docker create, cargo run, go run, kubectl run, kubectl exec",
);

export const versionFlags: Record<string, readonly string[]> = {
  node: ["--version", "-v"],
  python: ["--version", "-V"],
  python3: ["--version", "-V"],
  cargo: ["--version", "-V"],
};

interface GroupOptions {
  skipped: ReadonlySet<string>;
  /** Stand for the operation. */
  acting?: ReadonlySet<string>;
  /** Stand for the operation and take a value of a certain form. */
  valued?: Readonly<Record<string, RegExp>>;
}

/** A value in which a shell would find nothing to do. */
export const plainValue = /^[^`$;|&<>]*$/;
const settingName = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;

/** Options that may follow a group word. */
export const operationOptions: Partial<Record<string, GroupOptions>> = {
  "git remote": { skipped: words(""), acting: words("-v --verbose") },
  "git config": {
    skipped: words("--global --local --system --worktree"),
    acting: words("--list -l"),
    valued: { "--get": settingName, "--get-all": settingName, "--get-regexp": /^[^`$;|&<>]+$/ },
  },
  "npm run": { skipped: words("--silent -s --if-present --foreground-scripts --no-color") },
  "pnpm run": { skipped: words("--silent -s --if-present --no-color") },
  "yarn run": { skipped: words("--silent -s --no-color") },
};

/** Any other may hold a secret, whatever its name says. */
export const harmlessVariables = new RegExp(
  `^(?:HOME|PATH|PWD|OLDPWD|USER|LOGNAME|HOSTNAME|SHELL|LANG|LANGUAGE|LC_\\w+|TERM|COLORTERM|NO_COLOR|TZ|TMPDIR|NODE_ENV|CI
    |EDITOR|PAGER|DISPLAY|COLUMNS|LINES|UID|EUID|PPID|RANDOM|SECONDS|SHLVL|JAVA_HOME|GOPATH|GOROOT|NVM_DIR|VIRTUAL_ENV
    |CONDA_PREFIX|CONDA_DEFAULT_ENV|XDG_\\w+|[-\\d@*#?!$])$`.replace(/\s+/g, ""),
);
