import { useSuspenseQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { Card } from '#renderer/platform/design/card.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { RecordQuery } from '#shared/security/security-center.ts';
import { RecordsTable } from './records-table.tsx';
import { SecurityCenterTrackingContext } from './security-tracking.ts';
import { useSecuritySettings } from './use-security-settings.ts';

const tables = ['protections', 'approvals'] as const;
const secretSources = new Set(['chat_send', 'tool_result']);
const secretKinds = [
  'api-key',
  'cloud-access-key',
  'access-token',
  'web-token',
  'bearer-token',
  'private-key',
  'url-password',
  'password',
] as const;

export default function RecordsSection() {
  const { settings } = useSecuritySettings();
  const loaders = useRecordLoaders();
  const [shown, setShown] = useState<(typeof tables)[number]>('protections');
  const [visit] = useState(() => ({ views: new Set<string>() }));
  if (!settings.isCenterEnabled) return null;
  const title = t('securityCenter.records.title');
  const tabs = tables.map((id) => ({
    id,
    label: t(`securityCenter.records.${id}`),
    content: <RecordsTable table={id} load={loaders[id]} />,
  }));
  return (
    <SecurityCenterTrackingContext value={visit}>
      <section className="mb-8">
        <h3 className="mb-2 font-medium">{title}</h3>
        <Overview />
        <Tabs label={title} tabs={tabs} value={shown} onChange={setShown} />
      </section>
    </SecurityCenterTrackingContext>
  );
}

function Overview() {
  const { data } = useSuspenseQuery(useRpc().security.getOverview.queryOptions());
  const figures = [
    ['protections', data.protectionCount30Days],
    ['approvals', data.approvalCount30Days],
    ['days', data.protectedDays],
  ] as const;
  return (
    <Card className="mb-3">
      <dl className="grid grid-cols-3 gap-4 p-4">
        {figures.map(([name, value]) => (
          <div key={name} className="flex flex-col-reverse justify-end">
            <dt className="text-small text-muted">{t(`securityCenter.overview.${name}`)}</dt>
            <dd className="text-heading font-semibold">{value}</dd>
          </div>
        ))}
      </dl>
    </Card>
  );
}

/** Names the detector's rules in plain words. An organisation's own rules keep their names. */
function describeSecrets(ruleIds: string): string {
  const names = ruleIds.split(', ').map((id) => {
    const kind = secretKinds.find((each) => each === id);
    return kind ? t(`securityCenter.secretKind.${kind}`) : id;
  });
  return joinNames(names);
}

/** Says who has decided. In a chat app, this may have been somebody else than the user. */
function readDecider({
  approvalMethod,
  decisionSurface,
}: {
  approvalMethod: 'user' | 'automatic';
  decisionSurface: string;
}) {
  if (approvalMethod === 'automatic') return 'automatic';
  if (decisionSurface === 'agent') return 'task';
  return ['desktop', 'phone'].includes(decisionSurface) ? 'user' : 'chat';
}

function useRecordLoaders() {
  const { security } = useRpc();
  return {
    protections: async (query: RecordQuery) => {
      const { records, total } = await security.listProtections.query(query);
      const rows = records.map(({ outcome, source, eventDetails, ...row }) => ({
        ...row,
        title:
          outcome === 'blocked'
            ? t(`securityCenter.records.blocked.${source}`)
            : t(`securityCenter.records.${outcome}`),
        details: secretSources.has(source) ? describeSecrets(eventDetails) : eventDetails,
      }));
      return { rows, total };
    },
    approvals: async (query: RecordQuery) => {
      const { records, total } = await security.listApprovals.query(query);
      const rows = records.map(({ decision, summary, ...row }) => ({
        ...row,
        title: t(`securityCenter.records.${readDecider(row)}.${decision}`),
        details: summary,
      }));
      return { rows, total };
    },
  };
}
