import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import { t } from '../locale/t.ts';
import { ScrollBox } from './scroll-box.tsx';

type RequestTextProps = Pick<ApprovalDescription, 'subject' | 'details'> & { title?: string };

/** Shows in a dialog what the user is about to agree to, with nothing disguised, like an approval in a conversation. */
export function RequestText({ title: heading = '', ...request }: RequestTextProps) {
  const { title, subject, details = [] } = showApproval({ title: heading, ...request }, t);
  return (
    <div className="flex flex-col gap-2">
      {title && <p className="wrap-anywhere">{title}</p>}
      <ScrollBox className="max-h-48 rounded-control bg-sunken px-3 py-2">
        <pre className="selectable font-mono text-small wrap-anywhere whitespace-pre-wrap">
          {subject}
        </pre>
      </ScrollBox>
      {details.length > 0 && (
        <ScrollBox className="max-h-36 text-small">
          <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5 max-sm:grid-cols-1">
            {details.map(({ name, value }) => (
              <div key={name} className="contents">
                <dt className="wrap-anywhere text-muted">{name}</dt>
                <dd className="selectable wrap-anywhere">{value}</dd>
              </div>
            ))}
          </dl>
        </ScrollBox>
      )}
    </div>
  );
}
