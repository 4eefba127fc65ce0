/** What has happened on a walk, and what was wrong. */
export class Story {
  readonly faults: string[] = [];
  /** All that has happened, for whoever looks for the cause. */
  readonly story: string[] = [];
  private readonly start = Date.now();

  tell(what: string): void {
    this.story.push(`${String(Date.now() - this.start).padStart(6)} ms  ${what}`);
  }

  fault(text: string): void {
    if (this.faults.includes(text)) return;
    this.faults.push(text);
    this.tell(`FAULT: ${text}`);
  }
}
