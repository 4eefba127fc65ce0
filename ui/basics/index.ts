/*
 * Lists the basic components. Those imported above are loaded together with the list, while the
 * others stand behind `loadLater`, each with its tag name and a dynamic import.
 */
import type { Component } from 'vue';
import { loadLater } from '../foundation/load-later';
import Icon from '../icons/Icon.vue';
import Button from './button/Button.vue';
import CellGroup from './cell-group/CellGroup.vue';
import Divider from './divider/Divider.vue';
import Loading from './loading/Loading.vue';

export const components: Component[] = [
  Icon,
  loadLater('ovd-badge', () => import('./badge/Badge.vue')),
  Button,
  CellGroup,
  Divider,
  Loading,
  loadLater('ovd-row', () => import('./row/Row.vue')),
  loadLater('ovd-space', () => import('./space/Space.vue')),
  loadLater('ovd-tag', () => import('./tag/Tag.vue')),
];
