import { Check, ChevronDown } from 'lucide-react';
import { Select as Primitive } from 'radix-ui';
import { useDeferredValue, useEffect, useId, useState } from 'react';
import { classNames } from './class-names.ts';
import { controlFrame, Field } from './field.tsx';

interface SelectProps<Value extends string> {
  label: string;
  isLabelHidden?: boolean;
  hint?: string;
  /** Undefined shows the placeholder. */
  value: Value | undefined;
  placeholder?: string;
  /** Says what is wrong with the choice. */
  error?: string;
  options: readonly { value: Value; label: string }[];
  onChange: (value: Value) => void;
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, isLabelHidden, hint, error, value, placeholder, options, onChange } = props;
  const id = useId();
  const [isOpen, setIsOpen] = useState(false);
  useInertPage(isOpen);
  // Radix also renders the options of a closed list. Without the delay, they would hold up the rest of the page.
  const hasOptions = useDeferredValue(true, false);
  return (
    <Field id={id} label={label} isLabelHidden={isLabelHidden} hint={hint} error={error}>
      <Primitive.Root
        value={value ?? ''}
        onOpenChange={setIsOpen}
        onValueChange={(next) => onChange(next as Value)}
      >
        <Primitive.Trigger
          id={id}
          aria-describedby={(error ?? hint) && `${id}-help`}
          aria-invalid={error ? true : undefined}
          className={classNames(
            controlFrame,
            'flex h-8 min-w-44 items-center justify-between gap-2 text-left whitespace-nowrap',
          )}
        >
          <span className="min-w-0 truncate">
            <Primitive.Value placeholder={placeholder}>
              {options.find((option) => option.value === value)?.label}
            </Primitive.Value>
          </span>
          <ChevronDown size={16} className="shrink-0 text-muted" aria-hidden />
        </Primitive.Trigger>
        {(isOpen || hasOptions) && (
          <Primitive.Portal>
            <Primitive.Content
              position="popper"
              sideOffset={4}
              collisionPadding={8}
              className="z-50 max-h-80 max-w-[min(32rem,var(--radix-select-content-available-width))] min-w-(--radix-select-trigger-width) animate-rise rounded-card bg-raised p-1 shadow-floating"
            >
              <Primitive.Viewport>
                {options.map((option) => (
                  <Primitive.Item
                    key={option.value}
                    value={option.value}
                    className="flex h-8 items-center justify-between gap-4 rounded-control px-2 outline-none data-highlighted:bg-hover"
                  >
                    <span className="truncate">
                      <Primitive.ItemText>{option.label}</Primitive.ItemText>
                    </span>
                    <Primitive.ItemIndicator>
                      <Check size={16} aria-hidden />
                    </Primitive.ItemIndicator>
                  </Primitive.Item>
                ))}
              </Primitive.Viewport>
            </Primitive.Content>
          </Primitive.Portal>
        )}
      </Primitive.Root>
    </Field>
  );
}

/** The open list hides the page from screen readers, so the page's controls must not be focusable either. */
function useInertPage(isInert: boolean): void {
  useEffect(() => {
    const page = document.querySelector('#root');
    if (!isInert || !page) return undefined;
    page.toggleAttribute('inert', true);
    return () => page.removeAttribute('inert');
  }, [isInert]);
}
