interface CheckedRowProps {
  title: string;
  text?: string;
  isChecked: boolean;
  isDisabled?: boolean;
  onChange: () => void;
}

/** One of several things that can be chosen together. */
export function CheckedRow({ title, text, isChecked, isDisabled, onChange }: CheckedRowProps) {
  return (
    <label className="flex items-center gap-2 py-1">
      <input
        type="checkbox"
        className="size-4 shrink-0 accent-accent"
        checked={isChecked}
        disabled={isDisabled}
        onChange={onChange}
      />
      <span className="min-w-0 truncate">{title}</span>
      {text && <span className="shrink-0 text-small text-muted">{text}</span>}
    </label>
  );
}
