import { useMutation } from '@tanstack/react-query';
import { ChartColumn, FileText, Globe, ListTodo, type LucideIcon } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import * as z from 'zod';
import { openLink } from '#renderer/platform/workbench/open-link.ts';
import { useOpenPage } from '#renderer/platform/workbench/use-open-page.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { parsePorts } from '#shared/chat-session/shell-notice.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { ToolLink } from '#shared/mcp/tool-display.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { publicationSchema } from '#shared/pages/records.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { asText } from './as-text.ts';
import { readInput } from './describe-step.ts';
import { displayEarlierCall } from './earlier-tools.ts';
import type { Step } from './step.ts';

const sourcesSchema = z.object({
  structuredContent: z.object({
    results: z.array(z.object({ title: z.string(), url: z.string() })),
  }),
});
const dashboardSchema = z.object({ dashboard_id: z.string(), name: z.string() });
const taskSchema = z.object({ chatId: z.string(), name: z.string() });

/** Shows what a finished step leads to: its sources, its task, its server or its whole output. */
export function StepLinks({ part }: { part: Step['part'] }) {
  const { isLocal } = useConversationContext().source;
  if (!isToolPart(part) || part.state !== 'output-available') return null;
  const { toolName, output } = part;
  const { link } = part.display ?? displayEarlierCall(toolName, readInput(part)) ?? {};
  // All others lead to something on the computer that has run the step.
  if (!isLocal && link !== 'sources') return null;
  if (toolName === 'Bash') return <CommandLinks part={part} />;
  switch (link as ToolLink | undefined) {
    case 'sources':
      return <Sources output={output} />;
    case 'task':
      return <TaskLink output={output} />;
    case 'page':
      return <PageLink output={output} />;
    case 'dashboard':
      return <DashboardLink output={output} />;
    case 'memory':
      return <MemoryLink />;
    case undefined:
      return null;
  }
}

function Sources({ output }: { output: unknown }) {
  const results = sourcesSchema.safeParse(output).data?.structuredContent.results ?? [];
  const sources = results.filter(({ url }) => isSafeArtifactLinkUrl(url));
  if (sources.length === 0) return null;
  return (
    <Chips label={t('agentTools.sources')}>
      {sources.map(({ title, url }, index) => (
        <Chip key={index} icon={Globe} onClick={(event) => void openLink(url, event)}>
          <span className="truncate">{title}</span>
          <span className="max-w-40 shrink-0 truncate text-muted">{new URL(url).hostname}</span>
        </Chip>
      ))}
    </Chips>
  );
}

function TaskLink({ output }: { output: unknown }) {
  const { data: task } = taskSchema.safeParse(
    isRecord(output) && 'chatId' in output ? output : parseJson(asText(output)),
  );
  if (!task) return null;
  return (
    <Chips>
      <Chip
        icon={ListTodo}
        onClick={() => mainNavigation.navigate({ type: 'chat', chatId: task.chatId })}
      >
        <span className="truncate">{t('agentTools.openTask', { name: task.name })}</span>
      </Chip>
    </Chips>
  );
}

function DashboardLink({ output }: { output: unknown }) {
  const panel = useTaskPanel(useConversationContext().chat.id);
  const { data: dashboard } = dashboardSchema.safeParse(
    isRecord(output) && 'dashboard_id' in output ? output : parseJson(asText(output)),
  );
  if (!dashboard) return null;
  const { dashboard_id: id, name } = dashboard;
  return (
    <Chips>
      <Chip icon={ChartColumn} onClick={() => panel.open({ kind: 'dashboard', id, title: name })}>
        {t('dashboards.open')}
      </Chip>
    </Chips>
  );
}

function MemoryLink() {
  return (
    <button
      type="button"
      className="mb-1 ml-6 block rounded-control text-small text-muted underline decoration-line-strong underline-offset-2 hover:text-ink"
      onClick={() => mainNavigation.navigate({ type: 'settings', page: 'memory' })}
    >
      {t('memory.view')}
    </button>
  );
}

function PageLink({ output }: { output: unknown }) {
  const openPage = useOpenPage();
  const { data: page } = publicationSchema.safeParse(
    isRecord(output) && 'domain' in output ? output : parseJson(asText(output)),
  );
  if (!page) return null;
  return (
    <Chips>
      <Chip icon={Globe} onClick={() => openPage(page.domain)}>
        {t(page.reachableFrom === 'this-computer' ? 'pages.openLocal' : 'pages.openPage')}
      </Chip>
    </Chips>
  );
}

function CommandLinks({ part }: { part: ToolPart }) {
  const ports = parsePorts(readInput(part).ports);
  const file = isRecord(part.output) && part.output.outputFile;
  if (ports.length === 0 && !file) return null;
  return (
    <Chips>
      {ports.map(({ port, label }) => (
        <Chip
          key={port}
          icon={Globe}
          onClick={(event) => void openLink(`http://localhost:${port}`, event)}
        >
          {label} localhost:{port}
        </Chip>
      ))}
      {typeof file === 'string' && <FullOutput path={file} />}
    </Chips>
  );
}

function FullOutput({ path }: { path: string }) {
  const open = useMutation(useRpc().agentTools.openCommandOutput.mutationOptions());
  return (
    <Chip icon={FileText} onClick={() => open.mutate({ path })}>
      {t('agentTools.openOutput')}
    </Chip>
  );
}

function Chips({ label, children }: { label?: string; children: ReactNode }) {
  return (
    <ul aria-label={label} className="mt-0.5 mb-1.5 ml-6 flex flex-wrap gap-1.5">
      {children}
    </ul>
  );
}

function Chip({
  icon: Icon,
  onClick,
  children,
}: {
  icon: LucideIcon;
  onClick: (event: MouseEvent) => void;
  children: ReactNode;
}) {
  return (
    <li className="max-w-[min(22rem,100%)]">
      <button
        type="button"
        onClick={onClick}
        className="flex h-7 max-w-full items-center gap-1.5 rounded-control border border-line px-2 text-small transition-colors hover:bg-hover"
      >
        <Icon size={14} aria-hidden className="shrink-0 text-muted" />
        {children}
      </button>
    </li>
  );
}
