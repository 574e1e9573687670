import { useMutation } from '@tanstack/react-query';
import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { isMac, nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { readHotkey } from '#renderer/platform/workbench/key-codes.ts';
import type { AppSettingsField, SettingsText } from '#shared/apps/manifest.ts';
import {
  type AppSetting,
  type AppSettingValue,
  type SettingMessages,
  validateNumberText,
  validateStringList,
} from '#shared/apps/settings.ts';
import { NativePathPicker } from './native-path-picker.ts';

interface ControlProps {
  setting: AppSetting;
  /** The label, which the row shows. */
  label: string;
  /** Why the last change was refused. */
  error: string | undefined;
  localize: (text: SettingsText) => string;
  onChange: (value: AppSettingValue) => void;
}

/** Renders the control for a setting's type. Returns null for a type that this version does not know. */
export function SettingControl(props: ControlProps) {
  const { setting, label, error, localize, onChange } = props;
  const { field, value } = setting;
  switch (field.type) {
    case 'boolean':
      return <Switch label={label} isOn={value === true} onChange={onChange} />;
    case 'choice':
      return (
        <Select
          label={label}
          isLabelHidden
          error={error}
          value={String(value)}
          options={field.options
            .filter((option) => !option.disabled || option.value === value)
            .map((option) => ({ value: option.value, label: localize(option.label) }))}
          onChange={onChange}
        />
      );
    case 'string':
    case 'password':
      return <TextSetting {...props} />;
    case 'number':
      return <NumberSetting {...props} field={field} />;
    case 'file':
    case 'directory':
      return <PathSetting {...props} field={field} />;
    case 'shortcut':
      return <ShortcutSetting {...props} />;
    case 'stringList':
      return <ListSetting {...props} field={field} />;
    case 'multiChoice':
      return <ChoicesSetting {...props} field={field} />;
    default:
      return null;
  }
}

function readMessages(): SettingMessages {
  return {
    invalid: t('applicationSettings.invalidNumber'),
    tooSmall: (min) => t('applicationSettings.tooSmall', { min }),
    tooLarge: (max) => t('applicationSettings.tooLarge', { max }),
    tooFew: (count) => t('applicationSettings.tooFew', { count }),
    tooMany: (count) => t('applicationSettings.tooMany', { count }),
    duplicate: t('applicationSettings.duplicate'),
    itemTooShort: (count) => t('applicationSettings.itemTooShort', { count }),
    itemTooLong: (count) => t('applicationSettings.itemTooLong', { count }),
    itemPattern: t('applicationSettings.itemPattern'),
  };
}

/** Keeps what the user types until they leave the field or press Enter, and until `submit` returns true. */
function useTypedValue(stored: string, submit: (text: string) => boolean) {
  const [typed, setTyped] = useState<string>();
  const finish = (): void => {
    if (typed === undefined || typed === stored || submit(typed)) setTyped(undefined);
  };
  // A field that goes away with its page does not lose the focus first.
  const finishLast = useEffectEvent(finish);
  useEffect(() => () => finishLast(), []);
  return {
    control: {
      value: typed ?? stored,
      onChange: ({ target }: { target: { value: string } }) => setTyped(target.value),
      onBlur: finish,
    },
    // Enter also ends the composition of a word.
    finishOnEnter: ({ key, nativeEvent }: KeyboardEvent) =>
      key === 'Enter' && !nativeEvent.isComposing && finish(),
  };
}

function TextSetting({ setting, label, error, onChange }: ControlProps) {
  const { field, value = '', isSet } = setting;
  const isPassword = field.type === 'password';
  const text = useTypedValue(String(value), (typed) => {
    onChange(typed);
    return true;
  });
  return (
    <div className="flex w-72 items-start gap-1">
      <div className="min-w-0 flex-1">
        <TextField
          label={label}
          isLabelHidden
          error={error}
          {...(isPassword && {
            type: 'password',
            autoComplete: 'off',
            placeholder: isSet ? t('applicationSettings.passwordSet') : undefined,
          })}
          {...text.control}
          onKeyDown={text.finishOnEnter}
        />
      </div>
      {isSet && <ClearButton label={label} onClear={() => onChange('')} />}
    </div>
  );
}

function ClearButton({ label, onClear }: { label: string; onClear: () => void }) {
  const name = t('applicationSettings.clear', { name: label });
  return <IconButton icon={X} label={name} onClick={onClear} />;
}

type PropsWithField<Type extends AppSettingsField['type']> = ControlProps & {
  field: Extract<AppSettingsField, { type: Type }>;
};

function NumberSetting({ setting, field, label, error, onChange }: PropsWithField<'number'>) {
  const [problem, setProblem] = useState<string>();
  const text = useTypedValue(String(setting.value), (typed) => {
    const result = validateNumberText(field, typed, readMessages());
    setProblem('error' in result ? result.error : undefined);
    if ('error' in result) return false;
    onChange(result.value);
    return true;
  });
  return (
    <div className="w-44">
      <TextField
        label={label}
        isLabelHidden
        inputMode="decimal"
        error={problem ?? error}
        {...text.control}
        onKeyDown={text.finishOnEnter}
      />
    </div>
  );
}

function PathSetting({ setting, field, label, onChange }: PropsWithField<'file' | 'directory'>) {
  const picker = new NativePathPicker(useRpc().files);
  const path = String(setting.value);
  const isFile = field.type === 'file';
  const title = t(isFile ? 'applicationSettings.chooseFile' : 'applicationSettings.chooseFolder');
  const pick = useMutation({
    mutationFn: () =>
      picker.pick({
        type: isFile ? 'file' : 'directory',
        title,
        defaultPath: path,
        ...(isFile && { filters: field.filters }),
      }),
    onSuccess: (chosen) => chosen !== null && onChange(chosen),
  });
  return (
    <div className="flex min-w-0 items-center gap-2">
      <span className="max-w-64 truncate text-small text-muted" title={path}>
        {path || t('applicationSettings.noPath')}
      </span>
      {path && <ClearButton label={label} onClear={() => onChange('')} />}
      <Button
        aria-label={`${label}: ${title}`}
        isBusy={pick.isPending}
        disabled={!picker.isAvailable()}
        onClick={() => pick.mutate()}
      >
        {title}
      </Button>
    </div>
  );
}

function ShortcutSetting({ setting, label, error, onChange }: ControlProps) {
  const shortcut = String(setting.value);
  const record = (event: KeyboardEvent): void => {
    const pressed = readHotkey(event.nativeEvent, isMac);
    // These keys still move through the page.
    if (!pressed || ['enter', 'escape', 'tab', 'shift+tab'].includes(pressed)) return;
    event.preventDefault();
    onChange(pressed);
  };
  return (
    <div className="flex items-start gap-1">
      <TextField
        readOnly
        label={label}
        isLabelHidden
        placeholder={t('applicationSettings.pressKeys')}
        error={error}
        value={shortcut && nameKeys(shortcut)}
        onKeyDown={record}
      />
      {shortcut && <ClearButton label={label} onClear={() => onChange('')} />}
    </div>
  );
}

function ListSetting(props: PropsWithField<'stringList'>) {
  const { setting, field, label, error, localize, onChange } = props;
  const [problem, setProblem] = useState<string>();
  const stored = Array.isArray(setting.value) ? setting.value.join('\n') : '';
  const text = useTypedValue(stored, (typed) => {
    const list = typed.split('\n').filter((line) => line.trim() !== '');
    const found = validateStringList(field, list, readMessages());
    setProblem(found);
    if (found === undefined) onChange(list);
    return found === undefined;
  });
  const { placeholder } = field.item ?? {};
  return (
    <div className="w-72">
      <TextArea
        label={label}
        isLabelHidden
        hint={t('applicationSettings.onePerLine')}
        placeholder={placeholder && localize(placeholder)}
        error={problem ?? error}
        {...text.control}
      />
    </div>
  );
}

function ChoicesSetting(props: PropsWithField<'multiChoice'>) {
  const { setting, field, label, localize, onChange } = props;
  const chosen: readonly string[] = Array.isArray(setting.value) ? setting.value : [];
  const toggle = (value: string): void =>
    onChange(
      field.options
        .map((option) => option.value)
        .filter((each) => (each === value ? !chosen.includes(each) : chosen.includes(each))),
    );
  return (
    <fieldset className="min-w-44">
      <legend className="sr-only">{label}</legend>
      {field.options.map((option) => (
        <label key={option.value} className="flex items-center gap-2 py-1">
          <input
            type="checkbox"
            className="size-4 accent-accent"
            disabled={option.disabled}
            checked={chosen.includes(option.value)}
            onChange={() => toggle(option.value)}
          />
          <span className="min-w-0">{localize(option.label)}</span>
        </label>
      ))}
    </fieldset>
  );
}
