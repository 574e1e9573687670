import { Check, ChevronRight, type LucideIcon } from 'lucide-react';
import { DropdownMenu as Primitive } from 'radix-ui';
import type { ReactElement, RefObject } from 'react';
import { classNames } from './class-names.ts';
import { KeyHint } from './key-hint.tsx';
import { Picture } from './picture.tsx';

export interface MenuItem {
  label: string;
  icon?: LucideIcon;
  /** The address of a picture that stands in for the icon. */
  image?: string;
  /** A second line that explains the item. */
  description?: string;
  shortcut?: string;
  isDisabled?: boolean;
  isDangerous?: boolean;
  /** Set it for radio items and toggles. */
  isChecked?: boolean;
  onSelect?: () => void;
  /** The entries of a submenu. */
  entries?: readonly MenuEntry[];
}

export type MenuEntry = MenuItem | { heading: string } | 'separator';

interface MenuProps {
  entries: readonly MenuEntry[];
  /** The trigger element. It must accept a ref and forward its props. */
  children: ReactElement;
  /** The element to focus after closing. It defaults to the trigger. */
  focusAfter?: RefObject<HTMLElement | null>;
  /** Lets the caller decide whether the menu is open. It must then follow `onOpenChange`. */
  isOpen?: boolean;
  onOpenChange?: (isOpen: boolean) => void;
  align?: 'start' | 'end';
  side?: 'top' | 'bottom';
  /** Makes the menu as wide as its trigger. */
  isFullWidth?: boolean;
}

/** Renders a drop-down menu with its trigger button. */
export function Menu({
  entries,
  children,
  focusAfter,
  isOpen,
  onOpenChange,
  align = 'start',
  side,
  isFullWidth,
}: MenuProps) {
  return (
    // Not modal: that would hide the page from screen readers while its controls stay focusable.
    <Primitive.Root modal={false} open={isOpen} onOpenChange={onOpenChange}>
      <Primitive.Trigger asChild>{children}</Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          className={classNames(surface, isFullWidth && 'w-(--radix-popper-anchor-width)')}
          onCloseAutoFocus={(event) => {
            // A click outside the menu has already put the focus where the user wants it.
            if (!focusAfter?.current || document.activeElement !== document.body) return;
            event.preventDefault();
            focusAfter.current.focus();
          }}
        >
          <MenuEntries entries={entries} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

interface MenuAtProps {
  entries: readonly MenuEntry[];
  /** The position in window coordinates. */
  place: { x: number; y: number };
  /** Called on close. The caller must move the focus, because this menu has no trigger. */
  onClose: () => void;
}

/** Renders an open menu at a position, for lists whose rows cannot each mount their own. */
export function MenuAt({ entries, place, onClose }: MenuAtProps) {
  return (
    <Primitive.Root modal={false} open onOpenChange={(isOpen) => isOpen || onClose()}>
      <Primitive.Trigger asChild>
        <span aria-hidden className="fixed" style={{ left: place.x, top: place.y }} />
      </Primitive.Trigger>
      <Primitive.Portal>
        <Primitive.Content
          align="start"
          collisionPadding={8}
          className={surface}
          onCloseAutoFocus={(event) => event.preventDefault()}
        >
          <MenuEntries entries={entries} />
        </Primitive.Content>
      </Primitive.Portal>
    </Primitive.Root>
  );
}

const surface =
  'z-50 max-h-(--radix-popper-available-height) max-w-80 min-w-44 animate-rise overflow-y-auto rounded-card bg-raised p-1 shadow-floating';

const row =
  'flex min-h-8 items-center gap-2 rounded-control px-2 py-1 outline-none data-disabled:opacity-50 data-highlighted:bg-hover data-[state=open]:bg-hover';

/** Align with the label instead of centring between the label and its description. */
const besideLabel = 'mt-0.5 self-start';

function MenuEntries({ entries }: { entries: readonly MenuEntry[] }) {
  const counts = new Map<string, number>();
  return entries.map((entry, index) => {
    if (entry === 'separator') {
      return <Primitive.Separator key={index} className="mx-2 my-1 h-px bg-line" />;
    }
    if ('heading' in entry) {
      return (
        <Primitive.Label key={index} className="px-2 pt-2 pb-1 text-small text-muted">
          {entry.heading}
        </Primitive.Label>
      );
    }
    const count = (counts.get(entry.label) ?? 0) + 1;
    counts.set(entry.label, count);
    // An entry keeps its element when another one joins an open menu. A click must not hit that one instead.
    return <MenuRow key={`${entry.label} ${count}`} item={entry} />;
  });
}

function MenuRow({ item }: { item: MenuItem }) {
  const { isChecked, isDisabled, entries, onSelect } = item;
  if (entries) {
    return (
      <Primitive.Sub>
        <Primitive.SubTrigger disabled={isDisabled} className={row}>
          <MenuRowContent item={item} />
          <ChevronRight size={16} className="text-muted" aria-hidden />
        </Primitive.SubTrigger>
        <Primitive.Portal>
          <Primitive.SubContent collisionPadding={8} className={surface}>
            <MenuEntries entries={entries} />
          </Primitive.SubContent>
        </Primitive.Portal>
      </Primitive.Sub>
    );
  }
  const common = {
    disabled: isDisabled,
    onSelect,
    className: classNames(row, item.isDangerous && 'text-danger'),
  };
  if (isChecked === undefined) {
    return (
      <Primitive.Item {...common}>
        <MenuRowContent item={item} />
      </Primitive.Item>
    );
  }
  return (
    <Primitive.CheckboxItem {...common} checked={isChecked}>
      <MenuRowContent item={item} />
      <Check
        size={16}
        className={classNames(!isChecked && 'invisible', item.description && besideLabel)}
        aria-hidden
      />
    </Primitive.CheckboxItem>
  );
}

function MenuRowContent({ item }: { item: MenuItem }) {
  const { icon: Icon, label, description, shortcut } = item;
  return (
    <>
      {item.image && <Picture src={item.image} alt="" className="size-4" />}
      {Icon && (
        <Icon
          size={16}
          className={classNames(!item.isDangerous && 'text-muted', description && besideLabel)}
          aria-hidden
        />
      )}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{label}</span>
        {description && <span className="block text-small text-muted">{description}</span>}
      </span>
      {shortcut && (
        <span className="text-muted">
          <KeyHint shortcut={shortcut} />
        </span>
      )}
    </>
  );
}
