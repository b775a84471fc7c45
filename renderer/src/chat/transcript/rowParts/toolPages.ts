import { createContext, useContext } from "react";

/** Opens all about a tool; none for one that has no page. */
export type ToolPages = (name: string) => (() => void) | undefined;

const ToolPagesContext = createContext<ToolPages>(() => undefined);
export const ToolPagesProvider = ToolPagesContext.Provider;
export const useToolPages = () => useContext(ToolPagesContext);
