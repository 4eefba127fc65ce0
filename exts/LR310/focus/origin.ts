import { failureText } from '@/common/failure-text';
import { startLimit } from '@/common/timing';
import type { Lr310Ext } from '../device/lr310-ext';
import { type HomingEnd, Lr310FocusCoordinator } from './focus-coordinator';
import { Lr310OriginFollower } from './origin-follower';
import { PLANE_Z, zToThickness } from './thickness';

export type OriginState = 'homing' | 'homed' | 'notHomed';

/** Keeps whether the machine knows where its head stands, and tells the native screens. */
export class Lr310Origin {
  isInitiated = false;
  isInitiating = false;
  /** The last reported height of the head. */
  private height?: number;
  readonly focus: Lr310FocusCoordinator;
  private readonly follower: Lr310OriginFollower;

  constructor(private readonly ext: Lr310Ext) {
    this.focus = new Lr310FocusCoordinator(ext, {
      onOriginSettled: (end, z) => this.settle(end, z),
      onHomingStarted: () => this.beginHoming(),
    });
    this.follower = new Lr310OriginFollower({
      onSettled: (end) => this.settle(end),
      startTimer: (run, ms) => startLimit(ms, run),
      logger: { log: (...values) => ext.logInfo(...values) },
    });
  }

  get state(): OriginState {
    if (this.isInitiating) return 'homing';
    return this.isInitiated ? 'homed' : 'notHomed';
  }

  update({ isHomed, isHoming = false }: { isHomed: boolean; isHoming?: boolean }): void {
    this.isInitiated = isHomed;
    this.isInitiating = isHoming;
  }

  publish(state = this.state, atBase?: false): void {
    const { ext } = this;
    ext.emitExtMsg('ext:lr310:originInitStatus', {
      instanceId: ext.instanceId,
      state,
      ...(atBase === false && { atBase }),
    });
  }

  forget(): void {
    this.update({ isHomed: false });
    this.follower.reset();
    this.focus.abortPending();
  }

  tellHeight(z: number): void {
    this.height = z;
    this.ext.emitExtMsg('ext:laserHead:z', { z, thickness: zToThickness(z)! });
  }

  /**
   * While the machine was disconnected, its head may have been moved by hand or by another phone. Without a height, the
   * native screens would take a homed head for one at the plane, or show the height of the machine before.
   */
  async renewHeight(): Promise<void> {
    const { height, ext } = this;
    if (this.state !== 'homed') return;
    const z = await ext.deviceCommandPort.getFocusCoord();
    // What the machine has reported meanwhile is newer.
    if (z !== height && this.height === height) this.tellHeight(z);
  }

  // The machine's reports about its head. If a homing was started elsewhere, they may belong to that.

  followHoming(type: 'AXIS_HOME_STARTED' | 'AXIS_HOME_FINISHED'): void {
    const isStart = type === 'AXIS_HOME_STARTED';
    if (this.isInitiated) {
      this.update({ isHomed: true, isHoming: isStart });
    } else if (isStart) {
      this.update({ isHomed: false, isHoming: true });
      this.tellPages();
      this.publish('homing');
    } else if (this.focus.isInitOriginInFlight()) {
      // The head still has to rise to the plane.
      this.update({ isHomed: false, isHoming: true });
      this.focus.noteHomeFinished();
    } else if (this.focus.isMoving) {
      // The head was homed on its way to a height that the app has ordered. The end of that move still follows.
      this.settle('elsewhere');
    } else {
      this.follower.noteFirstStageFinished();
    }
  }

  followStart(): void {
    if (!this.follower.noteSecondStageStarted()) this.focus.noteFocusStarted();
  }

  followEnd(outcome: 'finished' | 'stopped'): void {
    if (this.follower.noteSecondStageDone(outcome)) {
      // Another phone may have homed the head on the way to a height of its own.
      if (outcome === 'finished') this.tellRealHeight();
      return;
    }
    const isLost = outcome === 'stopped' && this.isInitiating && !this.follower.isFollowing;
    if (isLost && !this.focus.isInitOriginInFlight()) this.settle('lost');
    this.focus.resolveFocusCmd(outcome);
    // A head that was stopped on its way stands at a height that nobody has chosen.
    if (outcome === 'stopped' && !this.focus.isMoving) this.tellRealHeight();
  }

  private tellRealHeight(): void {
    this.renewHeight().catch((error) => this.ext.logInfo('[focus] height not told', failureText(error)));
  }

  private beginHoming(): void {
    this.follower.reset();
    this.update({ isHomed: false, isHoming: true });
    this.tellPages();
    this.publish('homing');
  }

  private settle(end: HomingEnd, z?: number): void {
    this.update({ isHomed: end !== 'lost' });
    this.tellPages();
    if (end === 'lost') {
      this.publish('notHomed');
    } else if (end === 'atPlane') {
      this.publish('homed');
      this.tellHeight(PLANE_Z);
    } else {
      this.publish('homed', false);
      if (z !== undefined) this.tellHeight(z);
    }
  }

  private tellPages(): void {
    const { isInitiating: isInitiatingOrigin, isInitiated: isInitiatedOrigin } = this;
    this.ext.emit('UPDATE_INIT_ORIGIN_STATUS', { isInitiatingOrigin, isInitiatedOrigin });
  }
}
