/** What the user sees of the personal agent, and what they can answer it. */

/** Whether it was good to hear of an event. */
export const eventAnswers = ["engaged", "dismissed"] as const;
export type EventAnswer = (typeof eventAnswers)[number];

export interface BriefItem {
  id: string;
  title: string;
  detail: string;
  /** Empty for what has no address. */
  url: string;
  /** Null before the user answered; missing for what can't be answered. */
  answer?: EventAnswer | null;
}

export interface RuleInWords {
  id: string;
  text: string;
}

export interface PersonalAgentView {
  /** Null before the first one since the program started. */
  brief: {
    at: number;
    attention: BriefItem[];
    quiet: BriefItem[];
    /** What the agent would do if it might. */
    parked: string[];
    /** What couldn't be looked at, and why. */
    unseen: string[];
    /** What was made ready for its events, as Markdown. */
    prepared: string;
  } | null;
  /** What it learned and would like to go by. */
  proposals: RuleInWords[];
  /** Questions about the user's skills. */
  skillProposals: string[];
  /** In force. */
  rules: RuleInWords[];
}
