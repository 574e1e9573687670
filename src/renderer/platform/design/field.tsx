import { type ComponentProps, type ReactNode, useId } from 'react';
import { classNames } from './class-names.ts';
import { TypedTextArea } from './typed-text-area.tsx';

interface FieldTexts {
  label: string;
  /** Hides the label visually where the context explains the field. Screen readers still get it. */
  isLabelHidden?: boolean;
  /** A remark at the right end of the label, such as "Optional". */
  labelNote?: string;
  hint?: string;
  /** Says what is wrong with the value and how to fix it. */
  error?: string;
}

interface FieldProps extends FieldTexts {
  id: string;
  children: ReactNode;
}

/** Lays out a control with its label above and a hint or error below. */
export function Field(props: FieldProps) {
  const { id, label, isLabelHidden, labelNote, hint, error, children } = props;
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <div className={isLabelHidden ? 'sr-only' : 'flex items-baseline justify-between gap-2'}>
        <label htmlFor={id} className="font-medium">
          {label}
        </label>
        {labelNote && <span className="text-small text-muted">{labelNote}</span>}
      </div>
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

/** The border and background that all inputs and selects share. */
export const controlFrame =
  'w-full rounded-control border border-line-strong bg-raised px-2.5 transition-colors hover:border-faint focus-visible:border-accent focus-visible:outline-1 focus-visible:outline-offset-0 disabled:opacity-50 aria-invalid:scroll-mb-12 aria-invalid:border-danger aria-invalid:outline-danger';

function useControl<Props extends FieldTexts>({
  label,
  isLabelHidden,
  labelNote,
  hint,
  error,
  ...control
}: Props) {
  const id = useId();
  const field = { id, label, isLabelHidden, labelNote, hint, error };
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

/** Renders a text area that grows with its content, from `rows` up to a third of the window. */
export function TextArea({ rows = 3, ...props }: FieldTexts & ComponentProps<'textarea'>) {
  const { field, control } = useControl(props);
  return (
    <Field {...field}>
      <TypedTextArea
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
