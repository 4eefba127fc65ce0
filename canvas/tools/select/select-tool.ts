import { StateNode } from '../../input/state-node';
import { Brushing } from './brushing';
import { Idle } from './idle';
import { Moving } from './moving';
import { PressingBlank } from './pressing-blank';
import { PressingDisplay } from './pressing-display';
import { PressingHandle } from './pressing-handle';
import { Resizing } from './resizing';
import { Rotating } from './rotating';

export class SelectTool extends StateNode {
  static override readonly id = 'select';
  static override readonly children = [
    Idle,
    PressingHandle,
    PressingDisplay,
    PressingBlank,
    Moving,
    Resizing,
    Rotating,
    Brushing,
  ];
}
