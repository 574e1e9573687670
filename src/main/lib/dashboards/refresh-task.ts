import path from 'node:path';
import { dashboardIdSchema } from '#shared/dashboards/dashboard-id.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { ECOMMERCE_SESSION_NAMESPACE } from '#main/lib/industry-editions/ecommerce.ts';

/** A scheduled task, as far as dashboards are concerned. */
export interface RefreshTask {
  id: string;
  sessionNamespace: string;
  message: string;
  enabled: boolean;
  schedule: Schedule | null;
  /** The folders that a run works in. */
  directories: readonly string[];
}

/** Returns whether a task refreshes the dashboard: its message names the id, and nothing longer that contains it. */
export function targetsDashboard(
  {
    sessionNamespace,
    message,
    directories,
  }: Pick<RefreshTask, 'sessionNamespace' | 'message' | 'directories'>,
  id: string,
  folder?: { directory: string; sharedRoot: string },
): boolean {
  if (!dashboardIdSchema.safeParse(id).success) return false;
  if (sessionNamespace !== ECOMMERCE_SESSION_NAMESPACE) return false;
  if (!new RegExp(`(?<![\\w-])${id}(?![\\w-])`).test(message)) return false;
  if (!folder) return true;
  const [only, ...others] = directories;
  if (only === undefined || others.length > 0 || !path.isAbsolute(only)) return false;
  return [folder.directory, path.join(folder.sharedRoot, id)]
    .map((each) => path.normalize(each))
    .includes(path.normalize(only));
}
