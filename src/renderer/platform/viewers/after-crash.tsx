import { useLayoutEffect, useState, type ReactNode } from 'react';

interface AfterCrashProps {
  /** Identifies what the children show. Also use it as the key. */
  subject: string;
  /** Replaces the children if the page crashed while it showed them. `retry` renders them again. */
  fallback: (retry: () => void) => ReactNode;
  children: ReactNode;
}

/** Keeps a file that crashes the page from doing so again after each reload. */
export function AfterCrash({ subject, fallback, children }: AfterCrashProps) {
  const item = `shown:${subject}`;
  const [hasCrashed, setHasCrashed] = useState(() => sessionStorage.getItem(item) !== null);
  useLayoutEffect(() => {
    if (hasCrashed) return undefined;
    sessionStorage.setItem(item, '');
    // Only a crash leaves the item behind.
    const remove = (): void => sessionStorage.removeItem(item);
    window.addEventListener('pagehide', remove);
    return () => {
      window.removeEventListener('pagehide', remove);
      remove();
    };
  }, [item, hasCrashed]);
  return hasCrashed ? fallback(() => setHasCrashed(false)) : children;
}
