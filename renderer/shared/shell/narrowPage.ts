/** Whether the page is at most `maxPx` wide. Unlike a media query it follows when the user enlarges the page. */
export class NarrowPage extends EventTarget {
  matches: boolean;

  constructor(maxPx: number, page = document.getElementById("root") ?? document.body) {
    super();
    this.matches = page.clientWidth <= maxPx;
    new ResizeObserver(() => {
      const matches = page.clientWidth <= maxPx;
      if (matches === this.matches) return;
      this.matches = matches;
      this.dispatchEvent(new Event("change"));
    }).observe(page);
  }
}
