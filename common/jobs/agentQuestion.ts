/** What a coding agent asks the user while it works, and what the user answers. */
import { isRecord } from "../records.ts";
import { textUpTo } from "../text/text.ts";

export interface QuestionRequest {
  requestId: string;
  /** Inferred: guessed from the last line that a quiet program printed. Nobody can answer it. */
  source: "structured" | "inferred";
  questions: AgentQuestion[];
}

export interface AgentQuestion {
  header: string;
  question: string;
  /** Two to four; none when inferred. */
  options: QuestionOption[];
  multiSelect: boolean;
}

export interface QuestionOption {
  label: string;
  description: string;
  preview?: string;
}

export interface QuestionAnswers {
  /** By the text of the question. */
  answers: Record<string, string | string[]>;
}

export const maxQuestionCharacters = 2000;
const maxQuestions = 4;
const maxChoices = 4;

/** The request as it may be shown and stored; null when any part of it is missing or too much. */
export function normalizeQuestionRequest(value: unknown): QuestionRequest | null {
  if (!isRecord(value)) return null;
  const { source } = value;
  const requestId = textUpTo(value.requestId, 256);
  if (!requestId || (source !== "structured" && source !== "inferred")) return null;
  const questions = listOf(value.questions, 1, maxQuestions, (entry) => agentQuestion(entry, source));
  return questions && { requestId, source, questions };
}

function agentQuestion(value: unknown, source: QuestionRequest["source"]): AgentQuestion | null {
  if (!isRecord(value)) return null;
  const question = textUpTo(value.question, maxQuestionCharacters);
  if (!question) return null;
  if (source === "inferred") return { header: "", question, options: [], multiSelect: false };
  const header = textUpTo(value.header, 64);
  const options = normalizeQuestionOptions(value.options);
  return header && options ? { header, question, options, multiSelect: value.multiSelect === true } : null;
}

function normalizeQuestionOptions(options: unknown): QuestionOption[] | null {
  return listOf(options, 2, maxChoices, questionOption);
}

function questionOption(value: unknown): QuestionOption | null {
  if (!isRecord(value)) return null;
  const label = textUpTo(value.label, 500);
  const description = textUpTo(value.description, 500);
  const preview = textUpTo(value.preview, 500);
  return label && description ? { label, description, ...(preview && { preview }) } : null;
}

/** The answers as an agent reads them; null as soon as one of them is empty. */
export function normalizeQuestionAnswers(value: unknown): QuestionAnswers | null {
  if (!isRecord(value) || !isRecord(value.answers)) return null;
  const answers: QuestionAnswers["answers"] = {};
  for (const [question, given] of Object.entries(value.answers)) {
    const key = textUpTo(question, maxQuestionCharacters);
    const answer =
      typeof given === "string" ? textUpTo(given, 2000) : listOf(given, 1, maxChoices, chosenText);
    if (!key || !answer) return null;
    answers[key] = answer;
  }
  return Object.keys(answers).length > 0 ? { answers } : null;
}

function chosenText(value: unknown): string | null {
  return typeof value === "string" ? textUpTo(value, 2000) || null : null;
}

/** Null for a list of another length, and when one of its entries can't be read. */
function listOf<Entry>(
  value: unknown,
  least: number,
  most: number,
  read: (entry: unknown) => Entry | null,
): Entry[] | null {
  if (!Array.isArray(value) || value.length < least || value.length > most) return null;
  const entries = value.flatMap((entry) => read(entry) ?? []);
  return entries.length === value.length ? entries : null;
}
