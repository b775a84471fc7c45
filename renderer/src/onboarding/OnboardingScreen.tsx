/** Greets a new user, asks three things and leads on to the chat window. */
import { useEffect, useMemo } from "react";
import { PairingCode } from "../../shared/account/PairingCode.tsx";
import type { SignIn } from "../../shared/account/signIn.ts";
import { Button } from "../../shared/controls/controls.tsx";
import { MorvaneMark } from "../../shared/controls/MorvaneMark.tsx";
import { pageApi } from "../../shared/state/pageApi.ts";
import { useStore } from "../../shared/state/store.ts";
import styles from "./OnboardingScreen.module.css";
import { createOnboarding, roleChoices } from "./onboarding.ts";

const exampleCards = [
  ["📋", "Grab the text", "Screenshot a table or receipt → clean text on your clipboard."],
  ["📅", "Make a calendar event", "A poster or confirmation → an event, ready to save."],
  ["🧵", "Catch me up on this thread", "A long thread → the decisions and your action items."],
  ["🔀", "Do these two agree?", "A chart vs its spreadsheet → the mismatch, flagged."],
] as const;

export function OnboardingScreen() {
  const onboarding = useMemo(() => createOnboarding(pageApi()), []);
  useEffect(() => onboarding.start(), [onboarding]);
  const { store, signIn } = onboarding;
  const { role, shareUsage, usePhone, scanSummary, configured, finishing, error } = useStore(
    store,
    (state) => state,
  );
  const connected = useStore(signIn.store, ({ loginState }) => loginState === "connected") || configured;
  return (
    <main className={styles.screen}>
      <div className={styles.content}>
        <header className={styles.head}>
          <h1>
            <MorvaneMark className={styles.mark} /> Morvane Mivo
          </h1>
          <p>Press a hotkey, point at what's on your screen, say what you want — Mivo does it.</p>
        </header>
        <ul className={styles.examples}>
          {exampleCards.map(([emoji, title, body]) => (
            <li key={title}>
              <span aria-hidden="true">{emoji}</span>
              <b>{title}</b>
              <p>{body}</p>
            </li>
          ))}
        </ul>
        <section className={styles.panel}>
          <fieldset className={styles.roles}>
            <legend>What do you do? Pick one — it tailors the suggestions on your home screen.</legend>
            {roleChoices.map(([value, label]) => (
              <label key={value}>
                <input
                  type="radio"
                  name="role"
                  checked={role === value}
                  onChange={() => store.set({ role: value })}
                />
                {label}
              </label>
            ))}
          </fieldset>
          {scanSummary && <p className={styles.scan}>{scanSummary}</p>}
          <AccountBox signIn={signIn} connected={connected} />
          <label className={styles.usage}>
            <input
              type="checkbox"
              checked={usePhone}
              onChange={({ target }) => store.set({ usePhone: target.checked })}
            />
            <span>
              <b>Use Mivo from my phone</b>
              Lets the Mivo app on your phone run a task on this computer — its shell, its files, its sign-ins
              — and stream the result back. Anything beyond a safe, read-only step asks first{" "}
              <strong>on the phone you're driving from</strong>, not here, and an "always allow" answered
              there is added to this computer's allowlist. Off unless you tick it, and changeable any time in
              Settings.
              {usePhone && !connected && (
                <small>
                  You'll need to connect your Morvane account above — until then this is stored but nothing is
                  listening, because the relay needs the account to know which devices are yours.
                </small>
              )}
            </span>
          </label>
          <label className={styles.usage}>
            <input
              type="checkbox"
              checked={shareUsage}
              onChange={({ target }) => store.set({ shareUsage: target.checked })}
            />
            <span>
              <b>Share anonymous usage to help improve Mivo</b>
              Which features get used and whether tools run safely — never your prompts, your screen, or their
              output. Uncheck to opt out; you can change it any time in Settings.
            </span>
          </label>
          <p className={styles.note}>
            {pageApi().platform === "darwin" && (
              <>
                On first capture, macOS will ask for <b>Screen Recording</b> (to see your screen) and{" "}
                <b>Accessibility</b> (to read the frontmost window).{" "}
              </>
            )}
            Mivo asks before running any command.
          </p>
        </section>
      </div>
      <footer className={styles.foot}>
        {error && <p role="alert">Your answers could not be kept: {error}</p>}
        <Button
          kind={connected ? "primary" : "plain"}
          disabled={finishing}
          onClick={() => void onboarding.finish()}
        >
          Explore Mivo →
        </Button>
      </footer>
    </main>
  );
}

function AccountBox({ signIn, connected }: { signIn: SignIn; connected: boolean }) {
  const { loginState, message, ...pairing } = useStore(signIn.store, (state) => state);
  return (
    <section className={styles.account}>
      <h2>Connect your Morvane account</h2>
      {loginState === "pending" ? (
        <div className={styles.pairing}>
          <span>Pairing code</span>
          <PairingCode {...pairing} />
          <Button onClick={signIn.cancel}>Cancel</Button>
        </div>
      ) : connected ? (
        <p role="status" className={styles.connected}>
          ✓ Connected — you're ready to run tasks.
        </p>
      ) : (
        <>
          <p>
            Mivo runs on Morvane. Connect in your browser to start running tasks — or explore first and
            connect later from Settings.
          </p>
          <div className={styles.connect}>
            <Button kind="primary" disabled={loginState === "starting"} onClick={signIn.connect}>
              {loginState === "starting" ? "Opening browser…" : "Connect Morvane account"}
            </Button>
            {loginState === "error" && <span role="alert">{message}</span>}
          </div>
          <small>No account yet? You can create one in the browser.</small>
        </>
      )}
    </section>
  );
}
