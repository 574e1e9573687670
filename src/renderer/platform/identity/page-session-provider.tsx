import { type ReactNode, useMemo } from 'react';
import { PageSessionContext, usePageServices } from './page-context.ts';
import { createPageSession } from './page-session.ts';

/** Gives its content the session of the signed-in identity. Key it by the activation of the identity. */
export function PageSessionProvider({ children }: { children: ReactNode }) {
  const { identity, clients } = usePageServices();
  const session = useMemo(() => createPageSession(identity, clients), [identity, clients]);
  return <PageSessionContext value={session}>{children}</PageSessionContext>;
}
