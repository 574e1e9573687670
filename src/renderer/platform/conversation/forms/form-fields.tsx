import {
  CheckBoxApi,
  ChoicePickerApi,
  DateTimeInputApi,
  SliderApi,
  TextFieldApi,
} from '@a2ui/web_core/v0_9/basic_catalog';
import { type ReactNode, useId, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Field, TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useFormHost } from './form-host.ts';
import { implement } from './implement.tsx';

interface Checked {
  validationErrors?: string[];
}

/** Shows what is wrong with a value only once the user has been there. */
function useVisibleError({ validationErrors: [error] = [] }: Checked) {
  const [wasLeft, setWasLeft] = useState(false);
  return { error: wasLeft ? error : undefined, onBlur: () => setWasLeft(true) };
}

const FormTextField = implement(TextFieldApi, ({ props }) => {
  const { label, value, setValue, variant } = props;
  const { editSecretly } = useFormHost();
  const field = { label: toText(label), value: toText(value), ...useVisibleError(props) };
  if (variant === 'longText') {
    return <TextArea {...field} onChange={({ target }) => setValue(target.value)} />;
  }
  const isSecret = variant === 'obscured';
  const types = { obscured: 'password', number: 'number', shortText: 'text' };
  return (
    <TextField
      {...field}
      type={types[variant ?? 'shortText']}
      autoComplete="off"
      onChange={({ target }) =>
        isSecret ? editSecretly(() => setValue(target.value)) : setValue(target.value)
      }
    />
  );
});

const FormDateField = implement(DateTimeInputApi, ({ props }) => {
  const { label, accessibility, value, setValue, enableDate, enableTime, min, max } = props;
  const type = enableTime ? (enableDate ? 'datetime-local' : 'time') : 'date';
  const toInput = (date: unknown): string => {
    const text = toText(date);
    if (type === 'time') return /\d\d:\d\d/.exec(text)?.[0] ?? '';
    return text.slice(0, type === 'date' ? 10 : 16);
  };
  return (
    <div className="w-52">
      <TextField
        label={toText(label ?? accessibility?.label)}
        type={type}
        value={toInput(value)}
        min={toInput(min)}
        max={toInput(max)}
        {...useVisibleError(props)}
        onChange={({ target }) => setValue(target.value)}
      />
    </div>
  );
});

const FormSlider = implement(SliderApi, ({ props }) => {
  const { label, accessibility, value, setValue, min = 0, max } = props;
  const id = useId();
  const { error, onBlur } = useVisibleError(props);
  return (
    <Field
      id={id}
      label={toText(label ?? accessibility?.label)}
      labelNote={toText(value)}
      error={error}
    >
      <input
        id={id}
        type="range"
        min={min}
        max={max}
        value={Number(value ?? min)}
        onBlur={onBlur}
        onChange={({ target }) => setValue(target.valueAsNumber)}
        className="h-8 w-full accent-accent"
      />
    </Field>
  );
});

const FormCheckBox = implement(CheckBoxApi, ({ props }) => {
  const { label, value, setValue } = props;
  const { error, onBlur } = useVisibleError(props);
  return (
    <div onBlur={onBlur}>
      <Option type="checkbox" isChosen={value === true} onChange={setValue}>
        {toText(label)}
      </Option>
      <ErrorText>{error}</ErrorText>
    </div>
  );
});

const FormChoice = implement(ChoicePickerApi, ({ props }) => {
  const { label, accessibility, value, setValue, options, variant, displayStyle } = props;
  const name = useId();
  const [filter, setFilter] = useState('');
  const { error, onBlur } = useVisibleError(props);
  const isMultiple = variant === 'multipleSelection';
  const chosen = Array.isArray(value) ? value : [];
  const choose = (option: string, isChosen: boolean): void => {
    const others = isMultiple ? chosen.filter((other) => other !== option) : [];
    setValue(isChosen ? [...others, option] : others);
  };
  const shown = (Array.isArray(options) ? options : [])
    .map((option) => ({ value: option.value, label: toText(option.label) }))
    .filter((option) => option.label.toLowerCase().includes(filter.toLowerCase()));
  return (
    <fieldset onBlur={onBlur} className="min-w-0">
      <legend className="mb-1 font-medium">{toText(label ?? accessibility?.label)}</legend>
      {props.filterable && (
        <SearchField label={t('form.filterOptions')} value={filter} onChange={setFilter} />
      )}
      <div className={displayStyle === 'chips' ? 'flex flex-wrap gap-1.5 py-1' : undefined}>
        {shown.map((option) => {
          const isChosen = chosen.includes(option.value);
          return displayStyle === 'chips' ? (
            <Button
              key={option.value}
              size="small"
              kind={isChosen ? 'primary' : 'secondary'}
              aria-pressed={isChosen}
              onClick={() => choose(option.value, !isChosen)}
            >
              {option.label}
            </Button>
          ) : (
            <Option
              key={option.value}
              type={isMultiple ? 'checkbox' : 'radio'}
              name={name}
              isChosen={isChosen}
              onChange={(next) => choose(option.value, next)}
            >
              {option.label}
            </Option>
          );
        })}
      </div>
      <ErrorText>{error}</ErrorText>
    </fieldset>
  );
});

interface OptionProps {
  type: 'checkbox' | 'radio';
  name?: string;
  isChosen: boolean;
  onChange: (isChosen: boolean) => void;
  children: ReactNode;
}

function Option({ type, name, isChosen, onChange, children }: OptionProps) {
  return (
    <label className="flex w-fit items-center gap-2 py-1">
      <input
        type={type}
        name={name}
        className="size-4 shrink-0 accent-accent"
        checked={isChosen}
        onChange={({ target }) => onChange(target.checked)}
      />
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </label>
  );
}

export function ErrorText({ children }: { children?: string }) {
  return (
    children && (
      <p role="alert" className="text-small text-danger">
        {children}
      </p>
    )
  );
}

/** Values come from the application's data, whatever their declared type. */
export function toText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' || typeof value === 'boolean' ? String(value) : '';
}

export const formFields = [FormTextField, FormDateField, FormSlider, FormCheckBox, FormChoice];
