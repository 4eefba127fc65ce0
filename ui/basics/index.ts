import type { Component } from 'vue';
import Icon from '../icons/Icon.vue';
import Badge from './badge/Badge.vue';
import Button from './button/Button.vue';
import CellGroup from './cell-group/CellGroup.vue';
import Divider from './divider/Divider.vue';
import Loading from './loading/Loading.vue';
import Row from './row/Row.vue';
import Space from './space/Space.vue';
import Tag from './tag/Tag.vue';

export const components: Component[] = [Icon, Badge, Button, CellGroup, Divider, Loading, Row, Space, Tag];
