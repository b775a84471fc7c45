/** The tools that change something. The user works in the places where they act; others only look there. */
export const actingTools: ReadonlySet<string> = new Set([
  "run_command",
  "write_file",
  "edit_file",
  "multi_edit",
  "raise_pr",
  "fix_pr",
  "add_screenshot",
  "upgrade_packages",
  "start_local",
  "sweep",
  "delegate",
]);
