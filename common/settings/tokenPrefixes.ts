/** How the maker's credentials begin. */
export const tokenPrefixes = {
  apiKey: "mv_",
  /** For the account's console. */
  management: "mvm_",
  /** Renews the one above. */
  managementRefresh: "mvr_",
} as const;
