import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import {
  DEFAULT_DOUBLE_TAP_MODIFIER,
  DEFAULT_DOUBLE_TAP_THRESHOLD,
} from './double-modifier-detector.ts';

/** A keybinding or "double-tap". It is kept while the shortcut is switched off. */
export const quickPickShortcutSetting = defineSetting({
  key: 'quickPickShortcut',
  schema: z.string().min(1),
  default: process.platform === 'darwin' ? 'alt+space' : 'ctrl+alt+space',
  scope: 'device',
});

export const quickPickShortcutOnSetting = defineSetting({
  key: 'quickPickShortcutEnabled',
  schema: z.boolean(),
  default: true,
  scope: 'device',
});

export const doubleTapModifierSetting = defineSetting({
  key: 'quickPickDoubleTapModifier',
  schema: z.string(),
  default: DEFAULT_DOUBLE_TAP_MODIFIER,
  scope: 'device',
});

export const doubleTapThresholdSetting = defineSetting({
  key: 'quickPickDoubleTapThreshold',
  schema: z.number().positive(),
  default: DEFAULT_DOUBLE_TAP_THRESHOLD,
  scope: 'device',
});
