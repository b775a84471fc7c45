/** One record of a page's state that components read in parts. */
import { useMemo, useRef, useSyncExternalStore } from "react";

export interface Store<State extends object> {
  get(): State;
  /** Replaces fields; whoever reads none of them isn't drawn again. */
  set(patch: Partial<State> | ((state: State) => Partial<State>)): void;
  subscribe(listener: () => void): () => void;
}

export function createStore<State extends object>(initial: State): Store<State> {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(change) {
      const patch = typeof change === "function" ? change(state) : change;
      const isSame = Object.entries(patch).every(([key, value]) =>
        Object.is(state[key as keyof State], value),
      );
      if (isSame) return;
      state = { ...state, ...patch };
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** A part of the state. What `select` makes anew must be equal by its entries to count as unchanged. */
export function useStore<State extends object, Part>(
  store: Pick<Store<State>, "get" | "subscribe">,
  select: (state: State) => Part,
): Part {
  const last = useRef<Part | undefined>(undefined);
  return useSyncExternalStore(store.subscribe, () => {
    const next = select(store.get());
    if (last.current !== undefined && isSameShape(last.current, next)) return last.current;
    last.current = next;
    return next;
  });
}

/** Like `useStore`, for what many events change in a row: it is drawn at most once a frame. */
export function useStorePerFrame<State extends object, Part>(
  store: Store<State>,
  select: (state: State) => Part,
): Part {
  const framed = useMemo(() => ({ get: store.get, subscribe: perFrame(store.subscribe) }), [store]);
  return useStore(framed, select);
}

/** A window that nobody sees has no frames. */
const maxFrameMs = 100;

function perFrame(subscribe: Store<object>["subscribe"]): Store<object>["subscribe"] {
  return (listener) => {
    let frame = 0;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const cancel = () => {
      cancelAnimationFrame(frame);
      clearTimeout(timer);
      timer = undefined;
    };
    const tell = () => {
      cancel();
      listener();
    };
    const end = subscribe(() => {
      if (timer !== undefined) return;
      frame = requestAnimationFrame(tell);
      timer = setTimeout(tell, maxFrameMs);
    });
    return () => {
      end();
      cancel();
    };
  };
}

function isSameShape(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (!isPlain(one) || !isPlain(other)) return false;
  const keys = Object.keys(one);
  return keys.length === Object.keys(other).length && keys.every((key) => Object.is(one[key], other[key]));
}

function isPlain(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}
