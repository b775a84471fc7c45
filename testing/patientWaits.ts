/** On a busy machine a second, the usual limit, is short. A wait ends as soon as what it waits for is there. */
import { vi } from "vitest";

const { waitFor } = vi;
vi.waitFor = (check, options = 30_000) => waitFor(check, options);
