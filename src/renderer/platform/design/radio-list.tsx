import { RadioGroup } from 'radix-ui';
import { useId, type ReactNode } from 'react';

export interface RadioChoice<Value extends string> {
  value: Value;
  title: ReactNode;
  /** Explains the consequences of the choice. */
  text?: string;
}

interface RadioListProps<Value extends string> {
  label: string;
  value: Value;
  choices: readonly RadioChoice<Value>[];
  onChange: (value: Value) => void;
}

/** Renders a few radio choices, each with an explanation. */
export function RadioList<Value extends string>(props: RadioListProps<Value>) {
  const { label, value, choices, onChange } = props;
  return (
    <RadioGroup.Root
      aria-label={label}
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      className="divide-y divide-line overflow-hidden rounded-card border border-line bg-raised"
    >
      {choices.map((choice) => (
        <RadioRow key={choice.value} choice={choice} />
      ))}
    </RadioGroup.Root>
  );
}

function RadioRow<Value extends string>({ choice }: { choice: RadioChoice<Value> }) {
  const { value, title, text } = choice;
  const id = useId();
  return (
    <label htmlFor={id} className="flex gap-3 px-4 py-3 transition-colors hover:bg-hover">
      <RadioGroup.Item
        id={id}
        value={value}
        aria-labelledby={`${id}-title`}
        {...(text && { 'aria-describedby': `${id}-text` })}
        className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-full border border-faint data-[state=checked]:border-accent data-[state=checked]:bg-accent"
      >
        <RadioGroup.Indicator className="size-1.5 rounded-full bg-on-accent" />
      </RadioGroup.Item>
      <span className="min-w-0">
        <span id={`${id}-title`} className="block wrap-anywhere">
          {title}
        </span>
        {text && (
          <span id={`${id}-text`} className="mt-0.5 block text-small text-muted">
            {text}
          </span>
        )}
      </span>
    </label>
  );
}
