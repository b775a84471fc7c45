/** What the Safety page calls the consent to each thing that reading commands disclose; the command gate names it, too. */
export const readConsentLabels = {
  contents: "Let read-only commands print file contents",
  network: "Let read-only commands query remote services",
} as const;
