import type { MouseEvent, ReactNode } from 'react';
import { findPageMentionTarget } from '#shared/artifact-space/page-mentions.ts';
import { openLink } from '../../workbench/open-link.ts';
import { t } from '../../locale/t.ts';
import { confirm } from '../confirm.tsx';
import { FileLink, filePathOf } from './file-links.tsx';
import { PageMention } from './page-mention.tsx';

/**
 * Renders a link to a file, a web site or a mail address. If its text looks like a different URL, the user
 * confirms the real one first.
 */
export function MarkdownLink({ href = '', children }: { href?: string; children?: ReactNode }) {
  const file = filePathOf(href);
  if (file) return <FileLink path={file}>{children}</FileLink>;
  if (!/^(?:https?|mailto):/i.test(href)) return <span>{children}</span>;

  const open = async (event: MouseEvent<HTMLAnchorElement>): Promise<void> => {
    event.preventDefault();
    const { ctrlKey, metaKey } = event;
    const isHonest = !misleads(event.currentTarget.textContent, href);
    const question = {
      title: t('markdown.otherAddress'),
      text: href,
      action: t('markdown.openAddress'),
    };
    if (isHonest || (await confirm(question))) await openLink(href, { ctrlKey, metaKey });
  };
  // A link that the writer has named keeps its words.
  const mentioned = children === href ? findPageMentionTarget(href) : undefined;
  return (
    <a href={href} title={href} onClick={(event) => void open(event)}>
      {mentioned ? <PageMention target={mentioned} /> : children}
    </a>
  );
}

/** Matches "bank.com/login". */
const bareAddress = /^(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:[/:?#]|$)/u;
/** Matches "report.docx" and "Node.js", which name no site. */
const fileName =
  /^(?!www\.)[^/]+\.(?:css|csv|docx?|html?|jsx?|json|md|pdf|png|pptx?|py|rs|sh|tsx?|txt|xlsx?|ya?ml|zip)$/i;

function misleads(text: string, href: string): boolean {
  const shown = text.trim();
  const isBare = bareAddress.test(shown) && !fileName.test(shown);
  const address = isBare ? `https://${shown}` : shown;
  if (!/^https?:\/\//i.test(address) || !URL.canParse(address)) return false;
  const hostOf = (url: string): string => new URL(url).host.replace(/^www\./, '');
  return !`.${hostOf(href)}`.endsWith(`.${hostOf(address)}`);
}
