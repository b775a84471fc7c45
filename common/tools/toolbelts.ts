/** Named lists of tools, by which users keep order. They change nothing about what a tool may do. */

export interface Toolbelt {
  readonly id: string;
  readonly name: string;
  /** Names, in the user's order. */
  readonly tools: readonly string[];
  readonly createdAt: number;
  readonly updatedAt: number;
}

export interface ToolbeltView extends Omit<Toolbelt, "tools"> {
  isDefault: boolean;
  deletable: boolean;
  tools: { name: string; available: boolean; unavailableReason: string | null }[];
  unavailableCount: number;
}

export interface ToolbeltSnapshot {
  toolbelts: ToolbeltView[];
  /** Whether tools that are new are offered for a toolbelt. */
  askOnInstall: boolean;
  defaultToolbeltId: string;
  /** New tools that wait for an answer. */
  pendingInstallPrompt: string[];
}

export type ToolbeltReply = ToolbeltSnapshot &
  ({ ok: true; error?: undefined } | { ok: false; error: { code: string; message: string } });
