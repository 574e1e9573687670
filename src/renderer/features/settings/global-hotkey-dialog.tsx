import { type KeyboardEvent, useEffect, useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { isMac, nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readHotkey } from '#renderer/platform/workbench/key-codes.ts';
import { isUsableEverywhere } from '#shared/keyboard/keybinding.ts';

interface GlobalHotkeyDialogProps {
  title: string;
  isBusy: boolean;
  /** Why the system has refused the recorded keys. */
  problem?: string;
  /** Called when other keys are recorded. */
  onEdit: () => void;
  onSave: (hotkey: string) => void;
  onClose: () => void;
}

/** Records a shortcut for use in any program. */
export function GlobalHotkeyDialog(props: GlobalHotkeyDialogProps) {
  const { title, isBusy, problem, onEdit, onSave, onClose } = props;
  const [hotkey, setHotkey] = useState<string>();
  useShortcutRecording();
  const needsModifier = hotkey !== undefined && !isUsableEverywhere(hotkey);
  const error = needsModifier
    ? t('shortcuts.needsModifier', { key: nameKeys(isMac ? 'mod' : 'ctrl') })
    : problem;
  const record = (event: KeyboardEvent): void => {
    const pressed = readHotkey(event.nativeEvent, isMac);
    // These keys still operate the dialog.
    if (!pressed || ['enter', 'escape', 'tab', 'shift+tab'].includes(pressed)) return;
    event.preventDefault();
    setHotkey(pressed);
    onEdit();
  };
  return (
    <FormDialog
      title={t('shortcuts.dialog', { command: title })}
      action={t('shortcuts.save')}
      isBusy={isBusy}
      onSubmit={() => hotkey && !needsModifier && onSave(hotkey)}
      onClose={onClose}
    >
      <TextField
        readOnly
        label={t('shortcuts.press')}
        value={hotkey ? nameKeys(hotkey) : ''}
        error={error}
        onKeyDown={record}
      />
    </FormDialog>
  );
}

/** Releases the application's global shortcuts meanwhile, because their keys would not reach this page. */
function useShortcutRecording(): void {
  const { quickPick } = useRpc();
  useEffect(() => {
    const token = crypto.randomUUID();
    const record = (isOn: boolean): void => {
      // A window that has lost the focus cannot record, and sees no keys either.
      quickPick.setShortcutRecording.mutate({ token, isOn }).catch(() => {});
    };
    // The main process ends the recording when the window loses the focus.
    const start = (): void => record(true);
    start();
    window.addEventListener('focus', start);
    return () => {
      window.removeEventListener('focus', start);
      record(false);
    };
  }, [quickPick]);
}
