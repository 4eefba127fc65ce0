import { hasPassed } from '@/common/timing';
import type { ChannelMessage } from '../wire/message-codec';

/** For their echoes. */
const KEPT_MS = 30_000;
/** So far apart the two channels bring the same report. */
const ECHO_MS = 3000;

interface Heard {
  message: ChannelMessage;
  time: number;
  /** The LAN's last sign of life then. */
  lastSign?: number;
}

/** What a machine tells through the cloud while the LAN counts: only a lost LAN shows what it has not brought. */
export class MissedReports {
  private lan: Heard[] = [];
  private cloud: Heard[] = [];

  noteLan(message: ChannelMessage): void {
    const time = Date.now();
    this.lan = [...this.lan.filter((heard) => !hasPassed(KEPT_MS, heard.time, time)), { message, time }];
  }

  /** In an app in the background a LAN channel that has died without a word passes for alive for minutes. */
  noteCloud(message: ChannelMessage, lastSign: number): void {
    const isKept = (heard: Heard) => heard.lastSign === lastSign || !hasPassed(KEPT_MS, heard.time, lastSign);
    this.cloud = [...this.cloud.filter(isKept), { message, time: Date.now(), lastSign }];
  }

  /** The LAN has just brought the same: late as it is, it would pass for news. */
  isEcho({ data }: ChannelMessage): boolean {
    const text = JSON.stringify(data);
    const isSame = ({ message, time }: Heard) =>
      !hasPassed(ECHO_MS, time) && JSON.stringify(message.data) === text;
    const told = this.lan.find(isSame);
    this.lan = this.lan.filter((heard) => heard !== told);
    return told !== undefined;
  }

  /** Those that came after the LAN's last sign of life, in their order. Until then it has brought everything. */
  takeSince(lastSign: number): ChannelMessage[] {
    // Each report of the LAN has one echo in the cloud, which may also come first.
    const echoes = new Set<Heard>();
    const textOf = ({ message }: Heard) => JSON.stringify(message.data);
    const cloud = this.cloud.map((heard) => ({ heard, text: textOf(heard) }));
    for (const report of this.lan) {
      const text = textOf(report);
      const isEcho = ({ heard, text: other }: (typeof cloud)[number]) =>
        other === text && !echoes.has(heard) && Math.abs(heard.time - report.time) < ECHO_MS;
      const echo = cloud.find(isEcho);
      if (echo) echoes.add(echo.heard);
    }
    // Their times don't tell it: somebody may have set the phone's clock since.
    const missed = this.cloud.filter((heard) => heard.lastSign === lastSign && !echoes.has(heard));
    this.cloud = [];
    this.lan = [];
    return missed.map(({ message }) => message);
  }
}
