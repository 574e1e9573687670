import { useAtom } from 'jotai';
import { SearchDialog } from './search-dialog.tsx';
import { isSearchOpenAtom } from './search-state.ts';

/** Mounts the dialog only while it is open, so that each search starts empty. */
export function SearchHost() {
  const [isOpen, setIsOpen] = useAtom(isSearchOpenAtom);
  return isOpen && <SearchDialog onClose={() => setIsOpen(false)} />;
}
