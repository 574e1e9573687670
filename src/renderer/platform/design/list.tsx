import type { LucideIcon } from 'lucide-react';
import type { ReactNode, Ref } from 'react';
import { cardFrame } from './card.tsx';
import { classNames } from './class-names.ts';
import { TruncatedText } from './truncated-text.tsx';

interface ListProps {
  label: string;
  /** Hides the heading where the surroundings already name the list. */
  isLabelHidden?: boolean;
  /** Removes the frame, for a list inside a card. */
  isPlain?: boolean;
  children: ReactNode;
}

/** A short list of `ListRow`s under a heading. Use `VirtualList` for hundreds of rows. */
export function List({ label, isLabelHidden, isPlain, children }: ListProps) {
  return (
    <div className={isPlain ? undefined : 'mb-8'}>
      {!isLabelHidden && <h3 className="mb-2 font-medium">{label}</h3>}
      <ul aria-label={label} className={classNames('divide-y divide-line', !isPlain && cardFrame)}>
        {children}
      </ul>
    </div>
  );
}

interface ListRowProps {
  icon?: LucideIcon;
  /** Replaces the icon. */
  picture?: ReactNode;
  title: string;
  /** A description or a `Status`, cut off after two lines. */
  text?: ReactNode;
  /** Makes the title and text a button. */
  onOpen?: () => void;
  /** The controls at the right end. */
  children?: ReactNode;
  ref?: Ref<HTMLLIElement>;
}

export function ListRow({ icon: Icon, picture, title, text, onOpen, children, ref }: ListRowProps) {
  const Body = onOpen ? 'button' : 'div';
  return (
    <li ref={ref} className="flex items-center gap-4 pr-4">
      <Body
        {...(onOpen && { type: 'button', onClick: onOpen })}
        className="flex min-w-0 flex-1 items-center gap-3 rounded-control py-2.5 pl-4 text-left"
      >
        {picture ?? (Icon && <Icon size={20} className="shrink-0 text-muted" aria-hidden />)}
        <span className="min-w-0">
          <TruncatedText text={title} />
          {text && <span className="line-clamp-2 text-small text-muted">{text}</span>}
        </span>
      </Body>
      {children}
    </li>
  );
}
