/** Buttons that all pages share. */
import { type ComponentProps, type MouseEvent, useEffect, useState } from "react";
import styles from "./controls.module.css";
import { Check, Copy } from "./icons.ts";

type ButtonProps = ComponentProps<"button">;

export function Button({
  kind = "plain",
  className = "",
  ...props
}: ButtonProps & { kind?: "plain" | "primary" | "danger" }) {
  // A plain button has the shared class alone.
  const look = kind === "plain" ? "" : styles[kind];
  // The props come last, so a caller can replace `type`, for instance with "submit". `className`
  // is taken out of them beforehand and joined, or it would replace the shared look.
  return <button type="button" className={`${styles.button} ${look} ${className}`} {...props} />;
}

/** A button without words; its label is read out and shown on hovering. */
export function IconButton({ label, className = "", ...props }: ButtonProps & { label: string }) {
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      className={`${styles.icon} ${className}`}
      {...props}
    />
  );
}

export function LinkButton(props: ButtonProps) {
  return <button type="button" className={styles.link} {...props} />;
}

/** For a button's `onMouseDown`: the keyboard stays where it is. */
export function keepFocus(event: MouseEvent): void {
  // The browser moves the focus as the default action of pressing the mouse button; the click
  // still comes.
  event.preventDefault();
}

const copiedMs = 1200;

export function CopyButton({
  text,
  label = "Copy",
  copiedLabel = "Copied",
  size = 15,
}: {
  text: string;
  label?: string;
  copiedLabel?: string;
  size?: number;
}) {
  const [copied, setCopied] = useState(false);
  // The mark goes 1200 ms after it appeared. Another click meanwhile leaves `copied` true, so the
  // effect doesn't run again and the time isn't extended. The cleanup stops the timer when the
  // button goes away.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), copiedMs);
    return () => clearTimeout(timer);
  }, [copied]);
  const copy = () => {
    // The mark waits for the clipboard to accept the text; if it refuses, the button stays as it
    // was.
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => {},
    );
  };
  return (
    <IconButton label={copied ? copiedLabel : label} onClick={copy}>
      {copied ? <Check size={size} /> : <Copy size={size} />}
    </IconButton>
  );
}
