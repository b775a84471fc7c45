/*
 * Rebuilds typed job records from the parsed content of the job file, field by field, so that an
 * unknown field is not carried along. An entry with a bad required field is dropped on its own and
 * the others stay. A bad optional field is left out or gets a default, and the job is kept. A
 * contract or provision is stricter: when one is given and its check throws, the whole job goes.
 */
import { normalizeQuestionRequest } from "../../../common/jobs/agentQuestion.ts";
import {
  type JobOrigin,
  type JobProcess,
  type JobRecord,
  type JobWatch,
  jobKinds,
  jobStatuses,
} from "../../../common/jobs/jobRecord.ts";
import { isRecord, recordOf, trimmed } from "../../../common/records.ts";
import { revalidateContract } from "../../safety/contracts/capabilityContracts.ts";
import { validateProvision } from "../../safety/contracts/provisions.ts";

/** The jobs of the stored list, without those that aren't whole; undefined when it isn't a list. */
export function storedJobs(value: unknown): JobRecord[] | undefined {
  if (!isRecord(value) || !Array.isArray(value.jobs)) return undefined;
  // The null of a bad entry becomes an empty array, which flatMap drops: three entries with one
  // bad give two jobs, in their old order.
  return value.jobs.flatMap((job) => storedJob(job) ?? []);
}

function storedJob(value: unknown): JobRecord | null {
  if (!isRecord(value)) return null;
  const { id, label, tailPath, startedAt, endedAt, capabilityContract, capabilityProvision } = value;
  // Looking the value up among the known kinds also gives it its type; an unknown one is undefined
  // and fails the check below.
  const kind = jobKinds.find((kind) => kind === value.kind);
  const status = jobStatuses.find((status) => status === value.status);
  if (!id || typeof id !== "string" || typeof label !== "string" || typeof tailPath !== "string") return null;
  if (!kind || !status || typeof startedAt !== "number") return null;
  const questionRequest = normalizeQuestionRequest(value.questionRequest);
  // An unusable watch costs only this field. A running watch job that comes back without it is
  // ended as failed by the runner's resume.
  const watch = storedWatch(value.watch);
  const texts = ["target", "destination", "resultText", "question"] as const;
  try {
    return {
      id,
      label,
      kind,
      origin: storedOrigin(value.origin),
      sessionId: trimmed(value.sessionId),
      status,
      startedAt,
      tailPath,
      ...(typeof endedAt === "number" && { endedAt }),
      ...Object.fromEntries(
        texts.flatMap((key) => (typeof value[key] === "string" ? [[key, value[key]]] : [])),
      ),
      ...(questionRequest && { questionRequest }),
      ...(watch && { watch }),
      ...(isJobProcess(value.process) && { process: value.process }),
      ...(capabilityContract !== undefined && { capabilityContract: revalidateContract(capabilityContract) }),
      ...(capabilityProvision !== undefined && {
        capabilityProvision: validateProvision(capabilityProvision),
      }),
    };
  } catch {
    // Nobody may take up work under an authority that isn't what was granted.
    return null;
  }
}

function storedOrigin(value: unknown): JobOrigin {
  const { surface, conversationId } = isRecord(value) ? value : {};
  return {
    surface: trimmed(surface) || "chat",
    ...(trimmed(conversationId) && { conversationId: trimmed(conversationId) }),
  };
}

/**
 * Condition and deadline are both needed; a bad path is dropped alone.
 */
function storedWatch(value: unknown): JobWatch | null {
  const { condition, deadlineAt, path } = recordOf(value);
  if (!trimmed(condition) || typeof deadlineAt !== "number") return null;
  return { condition: trimmed(condition), deadlineAt, ...(typeof path === "string" && { path }) };
}

function isJobProcess(value: unknown): value is JobProcess {
  return isRecord(value) && Number.isSafeInteger(value.pid) && typeof value.start === "string";
}
