import { use, useEffect, useState } from 'react';
import type {
  PageMentionMetadata,
  PageMentionTarget,
} from '#shared/artifact-space/page-mentions.ts';
import { PageSessionContext } from '../../identity/page-context.ts';
import { Picture } from '../picture.tsx';

/** Shows the title and icon of an application's page, or its address while they are unknown. */
export function PageMention({ target: { href, appId } }: { target: PageMentionTarget }) {
  const session = use(PageSessionContext);
  const [answer, setAnswer] = useState<{ href: string; page: PageMentionMetadata | null }>();
  useEffect(() => {
    const subscription = session?.rpc.external.observePageMentionMetadata.subscribe(
      { href, appId },
      { onData: (page) => setAnswer({ href, page }), onError: () => setAnswer(undefined) },
    );
    return () => subscription?.unsubscribe();
  }, [session, href, appId]);
  // The address of a link grows while its text is streaming.
  const page = answer?.href === href && answer.page;
  if (!page) return href;
  return (
    <>
      {page.iconUrl && (
        <Picture src={page.iconUrl} alt="" className="mr-1 inline size-4 align-text-bottom" />
      )}
      {page.title}
    </>
  );
}
