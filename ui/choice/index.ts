import type { Component } from 'vue';
import Cascader from './cascader/Cascader.vue';
import Cell from './cell/Cell.vue';
import CheckboxGroup from './checkbox-group/CheckboxGroup.vue';
import { Checkbox, Radio, RadioButton } from './choices';
import Collapse from './collapse/Collapse.vue';
import CollapseItem from './collapse/CollapseItem.vue';
import RadioGroup from './radio-group/RadioGroup.vue';
import Select from './select/Select.vue';
import Switch from './switch/Switch.vue';

export const components: Component[] = [
  Cascader,
  Cell,
  Checkbox,
  CheckboxGroup,
  Collapse,
  CollapseItem,
  Radio,
  RadioButton,
  RadioGroup,
  Select,
  Switch,
];
