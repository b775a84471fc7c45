/** The sockets on which this program hears of its further starts. No confined process may reach them. */
export const ownSockets = new Set<string>();
