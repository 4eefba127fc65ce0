export interface NotificationOptions {
  type?: 'small' | 'medium';
  title?: string;
  content?: string;
  btnText?: string;
  onBtnClick?: () => void;
  /** Called when the card was closed by a swipe, its button or a custom tap. */
  onClose?: () => void;
  icon?: string;
  iconSize?: string | number;
  iconColor?: string;
  timestamp?: string;
  className?: string;
  /** A link after the title. */
  additionalText?: string;
  /** Called when the card is tapped, if it has an `additionalText`. */
  customClick?: () => void;
}

export interface NotificationRecord extends NotificationOptions {
  id: string;
  /** Whether the card is in the pile or in the expanded list. */
  state: 'stacked' | 'masked';
  timer: ReturnType<typeof setTimeout> | null;
}

export interface NotificationHandle {
  id: string;
  close(): void;
}

let opened = 0;

/** The notifications of the page. They share one timer, and when it ends, all of them are removed. */
export class NotificationManager {
  private notifications: NotificationRecord[] = [];
  private listeners: (() => void)[] = [];
  private maskVisible = false;
  private duration = 5000;
  private topOffset = 84;
  private expiryTimer: ReturnType<typeof setTimeout> | null = null;

  add(options: NotificationOptions): NotificationHandle {
    const id = `notification_${Date.now()}_${opened}`;
    opened += 1;
    this.notifications.push({ ...options, id, state: 'stacked', timer: null });
    this.expiryTimer ??= setTimeout(() => {
      this.removeAllStacked();
      this.expiryTimer = null;
    }, this.duration);
    this.emit();
    return { id, close: () => this.remove(id) };
  }

  remove(id: string): void {
    if (this.notifications.some((record) => record.id === id)) this.removeWhere((record) => record.id === id);
  }

  removeAllStacked(): void {
    this.removeWhere((record) => record.state === 'stacked');
  }

  clearTimer(record: NotificationRecord): void {
    if (record.timer) clearTimeout(record.timer);
    record.timer = null;
  }

  enterMask(): void {
    this.maskVisible = true;
    for (const record of this.notifications) {
      this.clearTimer(record);
      record.state = 'masked';
    }
    this.emit();
  }

  closeMask(): void {
    this.maskVisible = false;
    this.removeWhere((record) => record.state === 'masked');
  }

  destroyAll(): void {
    this.maskVisible = false;
    this.removeWhere(() => true);
  }

  /** Used from the next timer on. */
  setDuration(ms: number): void {
    this.duration = ms;
  }

  setTopOffset(px: number): void {
    this.topOffset = px;
  }

  getTopOffset(): number {
    return this.topOffset;
  }

  getNotifications(): NotificationRecord[] {
    return this.notifications;
  }

  isMaskVisible(): boolean {
    return this.maskVisible;
  }

  subscribe(listener: () => void): () => void {
    this.listeners.push(listener);
    return () => {
      this.listeners = this.listeners.filter((other) => other !== listener);
    };
  }

  emit(): void {
    for (const listener of [...this.listeners]) listener();
  }

  private removeWhere(leaves: (record: NotificationRecord) => boolean): void {
    for (const record of this.notifications.filter(leaves)) this.clearTimer(record);
    this.notifications = this.notifications.filter((record) => !leaves(record));
    // The dark background disappears with the last card of the expanded list.
    this.maskVisible &&= this.notifications.some((record) => record.state === 'masked');
    this.emit();
  }
}

export const notificationManager = new NotificationManager();
