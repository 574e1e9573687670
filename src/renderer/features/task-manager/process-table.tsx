import { SquareTerminal } from 'lucide-react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { formatSize, joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { TaskProcessRow } from '#shared/task-manager.ts';
import { useDevTools } from './use-dev-tools.ts';

const number = 'py-2 pl-6 text-right tabular-nums whitespace-nowrap';
const indentPx = 16;

export function ProcessTable({ processes }: { processes: readonly TaskProcessRow[] }) {
  return (
    <table className="w-full min-w-160 table-fixed">
      <thead className="text-left text-small text-muted">
        <tr className="border-b border-line">
          <th className="py-2 font-normal">{t('taskManager.process')}</th>
          <th className="w-40 py-2 pl-6 font-normal">{t('taskManager.role')}</th>
          <th className={`w-24 font-normal ${number}`}>{t('taskManager.pid')}</th>
          <th className={`w-24 font-normal ${number}`}>{t('taskManager.cpu')}</th>
          <th className={`w-28 font-normal ${number}`}>{t('taskManager.memory')}</th>
          <th className="w-12">
            <span className="sr-only">{t('taskManager.devtools')}</span>
          </th>
        </tr>
      </thead>
      <tbody className="divide-y divide-line">
        {processes.map((process) => (
          <ProcessRow key={process.pid} process={process} />
        ))}
      </tbody>
    </table>
  );
}

function ProcessRow({ process }: { process: TaskProcessRow }) {
  const openDevTools = useDevTools();
  const { pid, depth, executable, commandLine, cpuPercent, memoryBytes } = process;
  const { processDebuggerId } = process;
  const roles = depth === 0 ? t('taskManager.mainProcess') : joinNames(process.roles);
  return (
    <tr>
      <td className="py-2" style={{ paddingLeft: depth * indentPx }}>
        <span className="block truncate">{executable}</span>
        <span className="selectable block truncate text-small text-muted" title={commandLine}>
          {commandLine}
        </span>
      </td>
      <td className="truncate py-2 pl-6 text-muted">{roles}</td>
      <td className={number}>{pid}</td>
      <td className={number}>{cpuPercent === null ? '–' : `${cpuPercent.toFixed(1)} %`}</td>
      <td className={number}>{memoryBytes === null ? '–' : formatSize(memoryBytes)}</td>
      <td className="text-right">
        {processDebuggerId && (
          <IconButton
            icon={SquareTerminal}
            label={t('taskManager.devtoolsOf', { name: executable })}
            onClick={() => openDevTools({ kind: 'node', processDebuggerId })}
          />
        )}
      </td>
    </tr>
  );
}
