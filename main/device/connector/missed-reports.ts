import type { ChannelMessage } from '../wire/message-codec';

/** A LAN channel that has died without a word passes for alive for less than this. */
const KEPT_MS = 30_000;
/** So long the cloud may take to bring what the LAN has brought already. */
const ECHO_MS = 3000;

interface Heard {
  message: ChannelMessage;
  text: string;
  time: number;
}

const hear = (message: ChannelMessage): Heard => ({
  message,
  text: JSON.stringify(message.data),
  time: Date.now(),
});

/** What a machine tells through the cloud while the LAN counts: only a lost LAN shows what it has not brought. */
export class MissedReports {
  private cloud: Heard[] = [];
  /** Those that the cloud still has to repeat. */
  private lan: Heard[] = [];

  /** The LAN has brought a report. */
  noteLan(message: ChannelMessage): void {
    const report = hear(message);
    this.lan = this.lan.filter(({ time }) => time > report.time - ECHO_MS);
    if (!remove(this.cloud, report.text)) this.lan.push(report);
  }

  keep(message: ChannelMessage): void {
    const report = hear(message);
    this.lan = this.lan.filter(({ time }) => time > report.time - ECHO_MS);
    this.cloud = this.cloud.filter(({ time }) => time > report.time - KEPT_MS);
    if (!remove(this.lan, report.text)) this.cloud.push(report);
  }

  /** Those that came after the LAN's last sign of life, in their order. Until then it has brought everything. */
  takeSince(lastSign: number): ChannelMessage[] {
    const oldest = Math.max(lastSign, Date.now() - KEPT_MS);
    const missed = this.cloud.filter(({ time }) => time >= oldest).map(({ message }) => message);
    this.cloud = [];
    this.lan = [];
    return missed;
  }
}

function remove(reports: Heard[], text: string): boolean {
  const at = reports.findIndex((report) => report.text === text);
  if (at >= 0) reports.splice(at, 1);
  return at >= 0;
}
