import { type KeyboardEvent, useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { isMac, nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import { readHotkey } from '#renderer/platform/workbench/key-codes.ts';
import { hotkeysOf } from '#renderer/platform/workbench/shortcut-settings.ts';

/** These edit text, answer the agent or manage the window. */
const reservedHotkeys = new Set([
  ...['a', 'c', 'v', 'x', 'y', 'z', 'shift+z', 'q', 'w', 'enter'].map((key) => `mod+${key}`),
  'alt+arrowup',
  'alt+arrowdown',
  'f2',
]);

interface HotkeyDialogProps {
  command: string;
  title: string;
  onSave: (hotkey: string) => void;
  onClose: () => void;
}

/** Records the next key combination, and refuses one that would get in the way of typing or of another command. */
export function HotkeyDialog({ command, title, onSave, onClose }: HotkeyDialogProps) {
  const [hotkey, setHotkey] = useState<string>();
  const problem = hotkey && findProblem(hotkey, command);
  const record = (event: KeyboardEvent): void => {
    const pressed = readHotkey(event.nativeEvent, isMac);
    // These keys still operate the dialog.
    if (!pressed || ['enter', 'escape', 'tab', 'shift+tab'].includes(pressed)) return;
    event.preventDefault();
    setHotkey(pressed);
  };
  return (
    <FormDialog
      title={t('shortcuts.dialog', { command: title })}
      action={t('shortcuts.save')}
      isBusy={false}
      onSubmit={() => hotkey && !problem && onSave(hotkey)}
      onClose={onClose}
    >
      <TextField
        readOnly
        label={t('shortcuts.press')}
        value={hotkey ? nameKeys(hotkey) : ''}
        error={problem}
        onKeyDown={record}
      />
    </FormDialog>
  );
}

function findProblem(hotkey: string, command: string): string | undefined {
  if (!/^(mod|ctrl|alt)\+|(^|\+)f\d+$/.test(hotkey)) {
    return t('shortcuts.needsModifier', { key: nameKeys('mod') });
  }
  if (reservedHotkeys.has(hotkey)) return t('shortcuts.reserved');
  const owner = findOtherOwner(hotkey, command);
  return owner && t('shortcuts.taken', { command: t(owner.presentation.title) });
}

/** Returns the other command that the hotkey runs. */
export function findOtherOwner(hotkey: string, command: string) {
  return commandRegistry
    .list()
    .filter((other) => other.command !== command)
    .find((other) => Object.values(hotkeysOf(other.command)).includes(hotkey));
}
