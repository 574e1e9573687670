import { useImperativeHandle, useLayoutEffect, useRef, type ComponentProps } from 'react';

/**
 * A text area whose `value` is written only when it differs. React would write it with every key, and the browser would
 * then undo single letters.
 */
export function TypedTextArea({ value, ref, ...props }: ComponentProps<'textarea'>) {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    if (value === undefined || !field.current) return;
    if (field.current.value !== String(value)) field.current.value = String(value);
  }, [value]);
  useImperativeHandle(ref, () => field.current!);
  return <textarea {...props} ref={field} />;
}
