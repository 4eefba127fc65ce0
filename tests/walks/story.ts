/** What has happened on a walk, and what was wrong. */
export class Story {
  readonly faults: string[] = [];
  /** Everything that has happened, to help find the cause of a fault. */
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
