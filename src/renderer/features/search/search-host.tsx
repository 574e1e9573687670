import { useAtom } from 'jotai';
import { useEffect } from 'react';
import { SearchDialog } from './search-dialog.tsx';
import { isSearchOpenAtom } from './search-state.ts';

/** Mounts the dialog only while it is open, so that each search starts empty. */
export function SearchHost() {
  const [isOpen, setIsOpen] = useAtom(isSearchOpenAtom);
  // The host unmounts at sign-out; the next user has not asked for a search.
  useEffect(() => () => setIsOpen(false), [setIsOpen]);
  return isOpen && <SearchDialog onClose={() => setIsOpen(false)} />;
}
