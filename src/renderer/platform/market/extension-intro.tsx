import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import type { ExtensionPage } from '#shared/home/content.ts';
import { PageIntro } from '../design/page-intro.tsx';
import { useRpc } from '../identity/page-context.ts';

interface ExtensionIntroProps {
  page: ExtensionPage;
  text: string;
  children?: ReactNode;
}

/** Explains an extension page, unless the app mode does without or the service announces something in its place. */
export function ExtensionIntro({ page, text, children }: ExtensionIntroProps) {
  const { homeContent } = useRpc();
  const { data: hasIntro = true, isPending } = useQuery(
    homeContent.hasStandardBanner.queryOptions({ page }),
  );
  return (
    <PageIntro text={hasIntro ? text : ''} isPending={isPending}>
      {children}
    </PageIntro>
  );
}
