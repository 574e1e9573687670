import { useAtomValue } from 'jotai';
import { BrandMark } from '#renderer/platform/design/brand-mark.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SidebarToggle } from '#renderer/platform/workbench/main-header.tsx';
import { Slot } from '#renderer/platform/workbench/slot.tsx';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { SidebarEntries } from './sidebar-entries.tsx';

export function Sidebar() {
  const language = useAtomValue(languageAtom);
  return (
    <nav aria-label={t('workbench.sidebar')} className="flex h-full flex-col bg-sidebar">
      <div className="flex h-12 shrink-0 items-center gap-2 pr-2 pl-4">
        <BrandMark size={16} />
        <span className="flex-1 truncate font-semibold">{getLocalizedDisplayName([language])}</span>
        <Slot name="sidebar-header" />
        <SidebarToggle />
      </div>
      {/* In a low window everything scrolls, so that the list keeps room for a few tasks. */}
      <div className="-mt-1 flex min-h-0 flex-1 flex-col overflow-y-auto mask-b-from-[calc(100%-1rem)] pt-1">
        <div className="shrink-0 px-2">
          <Slot name="sidebar-actions" />
          <SidebarEntries />
        </div>
        <div className="mt-3 flex min-h-52 flex-1 flex-col overflow-y-auto px-2">
          <Slot name="sidebar" />
        </div>
      </div>
      <div className="shrink-0 p-2">
        <Slot name="sidebar-footer" />
      </div>
    </nav>
  );
}
