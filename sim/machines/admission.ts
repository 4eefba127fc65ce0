import { createHmac, randomUUID } from 'node:crypto';
import { signKey } from '../cloud/sign-key';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

const BUTTON_WINDOW = 15_000;

/** An app's connection, as far as it is admitted. */
export interface Visitor {
  /** The app is connected by a cable, which counts like pressing the button. */
  readonly comesByCable?: boolean;
  userId?: string;
  sessionToken?: string;
}

interface Waiting {
  visitor: Visitor;
  /** Ends the app's wait for the button; absent until the app waits. */
  settle?(pressed: boolean): void;
}

interface Credentials {
  userID: string;
  userKey: string;
  token: string;
}

/** Whom the machine lets in: users with their permanent token, everybody else by its button. */
export class Admission {
  private readonly tokens = new Map<string, string>();
  private readonly sessions = new Set<string>();
  private waiting: Waiting | undefined;

  constructor(private readonly machine: Machine) {}

  get isWaitingForButton(): boolean {
    return this.waiting?.settle !== undefined;
  }

  /** The token that a user got when the machine was set up; it stays the same over restarts. */
  setUp(userId: string): string {
    const token = createHmac('sha256', this.machine.model.sn).update(userId).digest('hex');
    this.tokens.set(userId, token);
    return token;
  }

  parity(visitor: Visitor, { userID, userKey, token }: Credentials) {
    if (userKey !== signKey(userID)) throw new MachineRefusal(401, 'the user key is not valid');
    visitor.userId = userID;
    const isKnown = token !== '' && token === this.tokens.get(userID);
    if (isKnown || visitor.comesByCable) return this.openSession(visitor);
    if (this.waiting && this.waiting.visitor !== visitor) {
      throw denied(409, 'another connection is waiting for button confirm');
    }
    if (this.machine.job.phase !== 'idle') throw denied(503, 'device is busy');
    this.waiting = { visitor };
    throw new MachineRefusal(406, 'need button confirm', { authState: 'WAITING_BUTTON_CONFIRM' });
  }

  /** Answers when the button is pressed, or when its time is up. */
  async waitForButton(visitor: Visitor) {
    const { waiting } = this;
    if (waiting?.visitor !== visitor) throw denied(503, 'device is busy');
    const isPressed = await new Promise<boolean>((resolve) => {
      const timer = setTimeout(resolve, BUTTON_WINDOW, false);
      waiting.settle = (pressed) => {
        clearTimeout(timer);
        resolve(pressed);
      };
    });
    if (this.waiting === waiting) this.waiting = undefined;
    if (!isPressed) throw denied(410, 'button confirm timeout');
    const token = randomUUID();
    this.tokens.set(visitor.userId!, token);
    return { ...this.openSession(visitor, token), token };
  }

  admits({ sessionToken }: Visitor, token = ''): boolean {
    return token === sessionToken && this.sessions.has(token);
  }

  /** Gives false when nobody waits for the button. */
  confirm(): boolean {
    const { settle } = this.waiting ?? {};
    settle?.(true);
    return settle !== undefined;
  }

  /** The visitor's connection has ended. */
  leave(visitor: Visitor): void {
    if (visitor.sessionToken) this.sessions.delete(visitor.sessionToken);
    if (this.waiting?.visitor !== visitor) return;
    this.waiting.settle?.(false);
    this.waiting = undefined;
  }

  /** As after a factory reset: the next connection needs the button. */
  forgetUsers(): void {
    this.tokens.clear();
    this.endSessions();
  }

  /** As after a long time: apps have to come again with their permanent token. */
  endSessions(): void {
    this.sessions.clear();
  }

  private openSession(visitor: Visitor, token?: string) {
    if (this.machine.switches.sessionFails) {
      throw new MachineRefusal(511, 'session token generate failed', {
        authState: 'SESSION_TOKEN_FAILED',
        token,
      });
    }
    visitor.sessionToken = randomUUID();
    this.sessions.add(visitor.sessionToken);
    return { authState: 'TOKEN_AUTHORIZED', sessionToken: visitor.sessionToken };
  }
}

function denied(code: number, message: string): MachineRefusal {
  return new MachineRefusal(code, message, { authState: 'DENIED' });
}
