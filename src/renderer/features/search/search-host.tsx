import { useAtom } from 'jotai';
import { SearchDialog } from './search-dialog.tsx';
import { isSearchOpenAtom } from './search-state.ts';

/** Each search begins anew. */
export function SearchHost() {
  const [isOpen, setIsOpen] = useAtom(isSearchOpenAtom);
  return isOpen && <SearchDialog onClose={() => setIsOpen(false)} />;
}
