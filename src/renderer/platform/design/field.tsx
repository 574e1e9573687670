import { type ComponentProps, type ReactNode, useId } from 'react';
import { classNames } from './class-names.ts';

interface FieldTexts {
  label: string;
  /** The place says clearly enough what the field is for; only screen readers need the name. */
  isLabelHidden?: boolean;
  hint?: string;
  /** What is wrong and how to mend it. */
  error?: string;
}

interface FieldProps extends FieldTexts {
  id: string;
  children: ReactNode;
}

/** A control with its name above and what helps to fill it below. */
export function Field({ id, label, isLabelHidden, hint, error, children }: FieldProps) {
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className={isLabelHidden ? 'sr-only' : 'font-medium'}>
        {label}
      </label>
      {children}
      {(error ?? hint) && (
        <p
          id={`${id}-help`}
          role={error ? 'alert' : undefined}
          className={classNames('text-small', error ? 'text-danger' : 'text-muted')}
        >
          {error ?? hint}
        </p>
      )}
    </div>
  );
}

/** The frame that all controls to write or choose in share. */
export const controlFrame =
  'w-full rounded-control border border-line-strong bg-raised px-2.5 transition-colors hover:border-faint focus-visible:border-accent focus-visible:outline-1 focus-visible:outline-offset-0 disabled:opacity-50 aria-invalid:border-danger';

function useControl<Props extends FieldTexts>({
  label,
  isLabelHidden,
  hint,
  error,
  ...control
}: Props) {
  const id = useId();
  const field = { id, label, isLabelHidden, hint, error };
  const help = error || hint ? { 'aria-describedby': `${id}-help` } : {};
  return { field, control: { id, 'aria-invalid': error ? true : undefined, ...help, ...control } };
}

export function TextField(props: FieldTexts & ComponentProps<'input'>) {
  const { field, control } = useControl(props);
  return (
    <Field {...field}>
      <input {...control} className={classNames(controlFrame, 'h-8', props.className)} />
    </Field>
  );
}

/** Grows with what is written, from `rows` to a third of the window. */
export function TextArea({ rows = 3, ...props }: FieldTexts & ComponentProps<'textarea'>) {
  const { field, control } = useControl(props);
  return (
    <Field {...field}>
      <textarea
        rows={rows}
        {...control}
        className={classNames(
          controlFrame,
          'field-sizing-content max-h-[33vh] resize-none py-1.5',
          props.className,
        )}
        style={{ minHeight: `${rows * 20 + 14}px` }}
      />
    </Field>
  );
}
