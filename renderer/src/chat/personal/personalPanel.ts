/** The personal agent's last brief and rules, and what the user says to them. */
import type { PageApi } from "../../../../common/pages/channels/pageChannels.ts";
import type { EventAnswer, PersonalAgentView } from "../../../../common/personalAgent.ts";
import { createStore, type Store } from "../../../shared/state/store.ts";

export interface PersonalPanel {
  store: Store<{ view: PersonalAgentView | null; error: string }>;
  /** Shows each brief as it comes, until the end that it answers. */
  follow(): () => void;
  answer(eventId: string, answer: EventAnswer): Promise<void>;
  adopt(ruleId: string): Promise<void>;
  remove(ruleId: string): Promise<void>;
}

export function createPersonalPanel(api: PageApi): PersonalPanel {
  const store = createStore<{ view: PersonalAgentView | null; error: string }>({ view: null, error: "" });

  // Takes a request that is already under way, whose answer is the whole new view. Success
  // replaces the view and clears the error; failure sets only the error, so the last view stays on
  // show.
  async function show(asked: Promise<PersonalAgentView>, failure: string): Promise<void> {
    try {
      store.set({ view: await asked, error: "" });
    } catch {
      store.set({ error: failure });
    }
  }

  return {
    store,
    follow() {
      // The empty failure text keeps a failed first read silent: the view stays null until a brief
      // comes.
      void show(api.personalAgent(), "");
      // A brief that is pushed replaces the view but leaves the error, which goes only with the
      // next request that succeeds.
      return api.onPersonalBrief((view) => store.set({ view }));
    },
    answer: (id, answer) => show(api.answerPersonalEvent(id, answer), "Couldn't keep your answer."),
    adopt: (id) => show(api.adoptPersonalRule(id), "Couldn't adopt the rule."),
    remove: (id) => show(api.removePersonalRule(id), "Couldn't remove the rule."),
  };
}
