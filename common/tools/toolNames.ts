/** Names of the tools that the program itself brings. */

/** In the order in which the model is told of them. */
export const devToolNames = [
  "git_describe",
  "raise_pr",
  "review_pr",
  "fix_pr",
  "request_review",
  "reply_review",
  "watch_pr",
  "upgrade_packages",
  "add_screenshot",
  "start_local",
  "merge_pr",
  "standup_brief",
] as const;

/** Also those that are built only with a service that this machine may not have. */
export const builtInToolNames = [
  "run_command",
  "run_js",
  "read_file",
  "list_dir",
  "grep",
  "glob",
  "write_file",
  "edit_file",
  "multi_edit",
  "crosscheck",
  "locate",
  "sweep",
  "request_tool",
  "delegate",
  "dispatch_agent",
  "check_jobs",
  "watch",
  ...devToolNames,
  "investigate",
  "copy_text",
  "use_skill",
  "transform_image",
  "update_plan",
  "describe_connector_error",
] as const;
export type BuiltInToolName = (typeof builtInToolNames)[number];

/** What users may not call their own tools. An entry with "_" at its end stands for all names that begin with it. */
export const reservedToolNames: readonly string[] = ["routine_", ...builtInToolNames];
