import { Search } from 'lucide-react';
import { classNames } from './class-names.ts';
import { controlFrame } from './field.tsx';

interface SearchFieldProps {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** Makes it as wide as the other fields of a dialog. */
  isFullWidth?: boolean;
}

/** Filters the list below it while the user types. */
export function SearchField({ label, value, onChange, isFullWidth }: SearchFieldProps) {
  return (
    <div className={classNames('relative', !isFullWidth && 'w-52')}>
      <Search
        size={16}
        className="pointer-events-none absolute top-2 left-2.5 text-muted"
        aria-hidden
      />
      <input
        type="search"
        aria-label={label}
        placeholder={label}
        value={value}
        onChange={({ target }) => onChange(target.value)}
        className={classNames(controlFrame, 'h-8 pl-8')}
      />
    </div>
  );
}
