/*
 * Stands around a part of a page and replaces it with an error panel when drawing it throws. React
 * first turns the error into state, from which the panel is drawn, and then has it logged and
 * reported. The panel stays until its button reloads the page or runs the owner's handler.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button } from "../controls/controls.tsx";
import { type PageFailure, pageFailure } from "./errorDetail.ts";
import styles from "./RenderErrorBoundary.module.css";
import { reportRenderError } from "./renderErrors.ts";

interface Props {
  surface?: string;
  onReload?: () => void;
  children?: ReactNode;
}

/** Draws its children until one fails, then what happened and a way out. */
export class RenderErrorBoundary extends Component<Props, { failure: PageFailure | null }> {
  override state: { failure: PageFailure | null } = { failure: null };

  /**
   * React calls this while it draws, so it just computes state; logging and reporting wait for
   * `componentDidCatch`.
   */
  static getDerivedStateFromError(error: unknown) {
    return { failure: pageFailure(error) };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo): void {
    console.error("mivo: render error", error, info.componentStack);
    reportRenderError(error, this.props.surface ?? "window", "Renderer error");
  }

  reload = (): void => {
    // The owner's handler takes the place of the reload. The failure stays in the state, so the
    // panel remains until the owner mounts the boundary anew.
    if (this.props.onReload) {
      this.props.onReload();
      return;
    }
    try {
      location.reload();
    } catch {
      // If the page can't be reloaded, the children get another try.
      this.setState({ failure: null });
    }
  };

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <div className={styles.panel} role="alert" data-testid="render-error" data-surface={this.props.surface}>
        <h1>{failure.title}</h1>
        <p>{failure.message}</p>
        <pre>{failure.detail}</pre>
        <Button kind="primary" data-testid="render-error-reload" onClick={this.reload}>
          Reload this window
        </Button>
      </div>
    );
  }
}
