import { FolderPlus, Paperclip, Plus } from 'lucide-react';
import { useContext, useState } from 'react';
import { IconButton } from '../design/icon-button.tsx';
import { Menu } from '../design/menu.tsx';
import { t } from '../locale/t.ts';
import { useComposerSections } from '../workbench/use-composer-sections.ts';
import type { Mention } from './draft.ts';
import { MessageBoxContext, RestingMenusContext } from './quiet-menu.tsx';

/** Lets the user give the agent a further folder. Its label says who else can use that. */
export interface FolderEntry {
  label: string;
  onSelect: () => void;
}

interface PlusMenuProps {
  /** The key of the message's draft. */
  conversation: string;
  directory: string | undefined;
  onAttach?: () => void;
  folderEntry?: FolderEntry;
  onMention: (mention: Mention) => void;
}

/**
 * Offers what can be added to a message or its task: files, folders, one submenu per contributed section, and the
 * settings that have their usual value.
 */
export function PlusMenu({
  conversation,
  directory,
  onAttach,
  folderEntry,
  onMention,
}: PlusMenuProps) {
  const [isOpen, setIsOpen] = useState(false);
  const sections = useComposerSections('plus', { isOpen, directory, conversation });
  const messageBox = useContext(MessageBoxContext);
  const restingMenus = useContext(RestingMenusContext);
  // They join the map anew whenever they are rendered, but have to stay in their places.
  const settings = isOpen
    ? Array.from(restingMenus?.values() ?? []).toSorted((a, b) => a.label.localeCompare(b.label))
    : [];
  return (
    <Menu
      focusAfter={messageBox}
      onOpenChange={setIsOpen}
      entries={[
        ...(onAttach ? [{ icon: Paperclip, label: t('composer.attach'), onSelect: onAttach }] : []),
        ...(folderEntry ? [{ icon: FolderPlus, ...folderEntry }] : []),
        ...sections.map(({ title, icon, items }) => ({
          icon,
          label: title,
          entries: items.map((item) => ({
            icon: item.icon,
            label: item.name,
            onSelect: () => ('run' in item ? item.run() : onMention(item.mention)),
          })),
        })),
        ...(settings.length > 0 ? (['separator', ...settings] as const) : []),
      ]}
    >
      <IconButton icon={Plus} label={t('workbench.addToMessage')} tooltipSide="top" />
    </Menu>
  );
}
