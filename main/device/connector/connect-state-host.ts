/*
 * Passes events to the reducer, keeps the state it returns and hands the effects back to the
 * caller, which has to carry them out. The getters derive their answers from that one state, so
 * they can't disagree.
 */
import { shallowRef } from 'vue';
import {
  type ConnectIntent,
  type ConnectIntentContext,
  type ConnectIntentEffect,
  type ConnectIntentEvent,
  reduceConnectIntent,
} from './connect-intent';

/** Holds the state of one connection. All that it tells is observable. */
export class ConnectStateHost {
  private readonly current;

  constructor(intent: ConnectIntent = 'notWant') {
    this.current = shallowRef<ConnectIntentContext>({ intent, local: 'down', cloud: 'down' });
  }

  get context(): ConnectIntentContext {
    return this.current.value;
  }

  get isLocalUp(): boolean {
    return this.context.local === 'up';
  }

  get isCloudUp(): boolean {
    return this.context.cloud === 'up';
  }

  get connected(): boolean {
    return this.isLocalUp || this.isCloudUp;
  }

  get publicState(): 'connected' | 'connecting' | 'disconnected' {
    if (this.connected) return 'connected';
    return this.context.intent === 'want' ? 'connecting' : 'disconnected';
  }

  dispatch(event: ConnectIntentEvent): ConnectIntentEffect[] {
    const [context, effects] = reduceConnectIntent(this.context, event);
    // The ref is shallow and notices a new object, not a changed field, so the state has to be
    // replaced whole.
    this.current.value = context;
    return effects;
  }
}
