/*
 * Maps the name of each widget kind to the component that renders it. Some components are imported
 * one by one, the others are generated from the entries of `controlRows`. `WidgetKind` is derived
 * from the finished map, so a new entry becomes a valid kind by itself.
 */
import type { Component } from 'vue';
import AccessoryInfo from './AccessoryInfo.vue';
import Button from './Button.vue';
import ButtonGroup from './ButtonGroup.vue';
import Collapse from './Collapse.vue';
import { controlRows } from './control-rows';
import { defineControlWidget } from './define-control-widget';
import Group from './Group.vue';
import Input from './Input.vue';
import InputNumberPad from './InputNumberPad.vue';
import Label from './Label.vue';
import NumberField from './Number.vue';
import Picker from './Picker.vue';
import Slider from './Slider.vue';
import Text from './Text.vue';

type ControlKind = keyof typeof controlRows;

/**
 * `Object.fromEntries` loses the exact keys, so the casts bring them back. Without them
 * `WidgetKind` would accept any string.
 */
const controlWidgets = Object.fromEntries(
  Object.entries(controlRows).map(([kind, row]) => [kind, defineControlWidget(kind, row)]),
) as Partial<Record<ControlKind, Component>> as Record<ControlKind, Component>;

/** The widgets, by the names that pages use for them. */
export const widgetRegistry = {
  Label,
  Input,
  Text,
  Group,
  Button,
  ButtonGroup,
  Picker,
  InputNumber: NumberField,
  Slider,
  InputNumberPad,
  AccessoryInfo,
  Collapse,
  ...controlWidgets,
} satisfies Record<string, Component>;

export type WidgetKind = keyof typeof widgetRegistry;
