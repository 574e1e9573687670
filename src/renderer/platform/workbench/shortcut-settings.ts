import { getDefaultStore, useAtomValue } from 'jotai';
import * as z from 'zod/mini';
import { storedAtom } from '../storage/page-storage.ts';
import { type CommandRegistry, commandRegistry } from './commands.ts';

const hotkeySchema = z.nullable(z.string());

const shortcutSettingsSchema = z.object({
  /** Maps a command, or "<command>:alt" for its second hotkey, to keys. Absent means the default, null none. */
  bindings: z.record(z.string(), hotkeySchema),
  /** The hotkeys that a command had before it was switched off. */
  disabledBindings: z.record(
    z.string(),
    z.object({ primary: z.optional(hotkeySchema), alternative: z.optional(hotkeySchema) }),
  ),
});

export type ShortcutSettings = z.infer<typeof shortcutSettingsSchema>;

export const defaultShortcutSettings: ShortcutSettings = { bindings: {}, disabledBindings: {} };

export const shortcutSettingsAtom = storedAtom(
  'keyboard-shortcuts',
  shortcutSettingsSchema,
  defaultShortcutSettings,
);

export function alternativeKeyOf(command: string): string {
  return `${command}:alt`;
}

/** Returns the hotkeys that run a command, with the user's changes applied. */
export function hotkeysOf(
  command: string,
  { bindings } = getDefaultStore().get(shortcutSettingsAtom),
  commands: CommandRegistry = commandRegistry,
): { primary?: string; alternative?: string } {
  const { [command]: primary = commands.defaultShortcutOf(command) } = bindings;
  return {
    primary: primary || undefined,
    alternative: bindings[alternativeKeyOf(command)] || undefined,
  };
}

/** Returns the hotkey to show beside a command, and renders again when the user changes it. */
export function useShortcutOf(command: string): string | undefined {
  return hotkeysOf(command, useAtomValue(shortcutSettingsAtom)).primary;
}

/** Switches a shortcut off, or on again with the hotkeys that it had. */
export function toggleShortcutBinding(
  settings: ShortcutSettings,
  id: string,
  isEnabled: boolean,
): ShortcutSettings {
  const alt = alternativeKeyOf(id);
  const { [id]: primary, [alt]: alternative, ...bindings } = settings.bindings;
  const { [id]: saved, ...disabledBindings } = settings.disabledBindings;
  if (!isEnabled) {
    if (saved) return settings;
    return {
      ...settings,
      bindings: { ...bindings, [id]: null, [alt]: null },
      disabledBindings: { ...disabledBindings, [id]: { primary, alternative } },
    };
  }
  if (!saved && primary !== null && primary !== '') return settings;
  if (saved?.primary !== undefined) bindings[id] = saved.primary;
  if (saved?.alternative !== undefined) bindings[alt] = saved.alternative;
  return { ...settings, bindings, disabledBindings };
}
