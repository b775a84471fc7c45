/*
 * Draws one skill: its badges and steps, the arguments for the next run, and what the last run
 * came to. No component here holds state of its own. Typed values, the busy mark and the last
 * attempt are read from the panel's store by skill id, and clicks and typing go to panel methods
 * whose changes come back through that store. An argument's box shows the step's own value until
 * an override exists, and a run takes whatever the store holds when its button is pressed.
 */
import type { ListedRoutine, RoutineAttempt } from "../../../../common/routines/routine.ts";
import { Button } from "../../../shared/controls/controls.tsx";
import { Play, Trash2 } from "../../../shared/controls/icons.ts";
import { useStore } from "../../../shared/state/store.ts";
import { Badge } from "../tools/cards/pieces.tsx";
import styles from "./Skills.module.css";
import { noInputs, type SkillsPanel } from "./skillsPanel.ts";
import { lastFiredLabel, routineLiteralArgs } from "./skillWords.ts";

/**
 * Looked up by derived.tier, so a tier that is added needs its tone here. The constant assertion
 * keeps the values as literal types instead of plain strings.
 */
const tones = { safe: "accent", prompt: "muted", danger: "danger" } as const;

export function SkillCard({ panel, skill }: { panel: SkillsPanel; skill: ListedRoutine }) {
  const { id, name, steps, derived, graduated, toolName, cleanRuns, ladderState } = skill;
  const { version, effortClass, lastFiredAt } = skill;
  // Selected by this skill's id, so work on one skill doesn't disable the buttons of another.
  const { isBusy, attempt } = useStore(panel.store, (state) => ({
    isBusy: state.busy.has(id),
    attempt: state.attempts.get(id),
  }));
  return (
    <article aria-label={name} aria-busy={isBusy} className={styles.card}>
      <header>
        <b>{name}</b>
        <Badge tone={tones[derived.tier]}>
          {derived.tier} · {derived.effect}
        </Badge>
        <small>{graduated ? `graduated · ${toolName}` : `${cleanRuns} clean run(s)`}</small>
        {derived.missing.length > 0 && (
          <small className={styles.error}>needs {derived.missing.join(", ")}</small>
        )}
        <Badge tone={graduated ? "accent" : "muted"}>{ladderState}</Badge>
      </header>
      <p className={styles.steps}>{steps.map(({ tool }) => tool).join(" → ") || "no steps yet"}</p>
      <small>
        v{version} · {effortClass} · {lastFiredLabel(lastFiredAt)} · {cleanRuns} unbroken since the last
        failure
      </small>
      <SkillArguments panel={panel} skill={skill} />
      <div className={styles.actions}>
        <Button disabled={isBusy} onClick={() => void panel.attempt(skill, { dryRun: true })}>
          Try it (dry)
        </Button>
        <Button disabled={isBusy} onClick={() => void panel.attempt(skill, { dryRun: false })}>
          <Play size={14} /> Run for real
        </Button>
        <Button disabled={isBusy} onClick={() => void panel.remove(skill)}>
          <Trash2 size={14} /> Delete
        </Button>
      </div>
      {attempt && <AttemptResult panel={panel} skill={skill} attempt={attempt} isBusy={isBusy} />}
    </article>
  );
}

function SkillArguments({ panel, skill }: { panel: SkillsPanel; skill: ListedRoutine }) {
  const { id, parameters } = skill;
  // A skill that nobody has typed for has no entry. The fallback is one shared object, so the
  // selector answers with the same reference until something is typed.
  const { params, overrides } = useStore(panel.store, ({ inputs }) => inputs.get(id) ?? noInputs);
  const literals = routineLiteralArgs(skill);
  if (parameters.length + literals.length === 0) return null;
  return (
    <div className={styles.arguments}>
      <small>Arguments for this run. Change a literal between runs to let Mivo spot a parameter.</small>
      {parameters.map(({ name, example }) => (
        <label key={name} htmlFor={`${id}-${name}`}>
          <span>{name}</span>
          <ArgumentBox
            id={`${id}-${name}`}
            usual={example}
            aria-label={`Parameter ${name}`}
            placeholder={example === undefined ? undefined : `e.g. ${example}`}
            value={params[name] ?? ""}
            onChange={({ target }) => panel.setParam(id, name, target.value)}
          />
        </label>
      ))}
      {literals.map((literal) => {
        // For the skill "note", step "s1" and key "content" of write_file, the id becomes
        // "note-s1-content" and the label "write_file content". The step is part of the id because
        // two steps can have arguments of the same name. An override wins through ?? and not ||,
        // so a box that was emptied stays empty instead of springing back to the step's value.
        const { stepId, tool, key, value } = literal;
        const field = {
          id: [id, stepId, key].join("-"),
          "aria-label": `${tool} ${key}`,
          value: overrides[stepId]?.[key] ?? value,
          // Hands over the whole literal, since setArgument needs the type of its original value
          // to decide whether the text becomes a number.
          onChange: ({ target }: { target: { value: string } }) =>
            panel.setArgument(id, literal, target.value),
        };
        return (
          <label key={field.id} htmlFor={field.id}>
            <span>
              {tool}.{key}
            </span>
            <ArgumentBox usual={value} type={typeof value === "number" ? "number" : "text"} {...field} />
          </label>
        );
      })}
    </div>
  );
}

interface ArgumentBoxProps {
  /** What stood there before. */
  usual: string | number | undefined;
  type?: "text" | "number";
  id: string;
  "aria-label": string;
  placeholder?: string;
  value: string | number;
  /**
   * Asks for no more than what the change events of a textarea and an input have in common, so one
   * handler fits both.
   */
  onChange(event: { target: { value: string } }): void;
}

/**
 * Goes by the usual value and not by the current one: the element stays the same while the user
 * types, and so keeps its focus. Without a usual value the text compared is "undefined", which has
 * no line break, so an input is drawn.
 */
function ArgumentBox({ usual, type = "text", ...field }: ArgumentBoxProps) {
  // A box of one line would drop the line breaks.
  if (String(usual).includes("\n")) return <textarea rows={5} {...field} />;
  // Without a step of "any" a number box would treat fractions such as 0.5 as invalid. On a text
  // box the attribute has no effect.
  return <input type={type} step="any" {...field} />;
}

/**
 * Tells the verdict first, then the error and output if there are some, then what can be done.
 * Patches need a failed step as well, because panel.patch has to name the step that it mends.
 */
function AttemptResult({
  panel,
  skill,
  attempt: { outcome, parameterProposal: proposed = [], patches },
  isBusy,
}: {
  panel: SkillsPanel;
  skill: ListedRoutine;
  attempt: RoutineAttempt;
  isBusy: boolean;
}) {
  const { ok, check, dryRun, steps, output, failedStep } = outcome;
  // The first step that isn't ok gives the error; the errors of later ones aren't shown.
  const error = steps.find((step) => !step.ok)?.error;
  return (
    <div className={styles.result}>
      <p role="status" data-ok={ok}>
        <b>{ok ? "ok" : "failed"}</b> — {check.reason}
        {dryRun && " (dry: only the read-only steps ran)"}
      </p>
      {error && <p className={styles.error}>{error}</p>}
      {output && <pre>{output}</pre>}
      {proposed.length > 0 && (
        <div>
          <p>These arguments differed across runs:</p>
          <ul>
            {proposed.map(({ name, example }) => (
              <li key={name}>
                {name}
                {example !== undefined && ` (for example, ${example})`}
              </li>
            ))}
          </ul>
          <Button disabled={isBusy} onClick={() => void panel.acceptParameters(skill)}>
            Use these parameters
          </Button>
        </div>
      )}
      {failedStep && patches.length > 0 && (
        <div>
          <p>It died at {failedStep}. Pick one:</p>
          <div className={styles.actions}>
            {patches.map((patch) => (
              <Button
                key={patch.id}
                disabled={isBusy}
                onClick={() => void panel.patch(skill, failedStep, patch)}
              >
                {patch.label}
              </Button>
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
