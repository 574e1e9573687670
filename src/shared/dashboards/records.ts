import * as z from 'zod';
import { agreedAccessSchema } from '../scheduled-tasks/records.ts';
import type { AgreedAccess } from '../chat-session/turn-policy.ts';
import type { Schedule } from '../scheduled-tasks/schedule.ts';
import type { DashboardContent } from './content.ts';

export const DASHBOARD_PAGE_SIZE = 50;

export const dashboardCursorSchema = z.object({ id: z.string(), createdAt: z.string() });
export type DashboardCursor = z.infer<typeof dashboardCursorSchema>;

export const dashboardOrders = ['newest', 'oldest'] as const;
export type DashboardOrder = (typeof dashboardOrders)[number];

/** A dashboard as lists show it. */
export interface DashboardView {
  id: string;
  name: string;
  revision: number;
  status: 'ready' | 'unavailable' | 'deleting';
  createdAt: string;
  updatedAt: string | null;
  chatId: string | null;
  subChatId: string | null;
  tags: string[];
  /** The dashboard's own page. Null for one that the application draws. */
  entryPath: string | null;
  coverUrl: null;
  taskId: string | null;
  scheduleLabel: null;
  schedule?: Schedule;
  schedulePaused?: boolean;
  /** The scheduled task could not be read. */
  scheduleUnavailable?: true;
  /** The scheduled task exists, but no longer refreshes this dashboard. */
  scheduleRetargeted?: true;
}

export interface DashboardPage {
  dashboards: DashboardView[];
  total: number;
  nextCursor: DashboardCursor | null;
  presets: [];
  createPreset: null;
}

/** When a dashboard is refreshed, and how that went. */
export interface DashboardRefresh {
  taskId: string;
  schedule: Schedule | null;
  isPaused: boolean;
  isRunning: boolean;
  /** The task of the run in progress, in which the agent may wait for the user. */
  runChatId: string | null;
  nextRunAt: number | null;
  lastRun: { status: string; runAt: number } | null;
  /** What the agent may do unasked. */
  access: AgreedAccess | null;
}

/** A dashboard as its screen shows it. */
export interface OpenDashboard extends Pick<
  DashboardView,
  'id' | 'name' | 'createdAt' | 'updatedAt' | 'status'
> {
  /** Absent for a dashboard with a page of its own, and for one that cannot be read. */
  content?: DashboardContent;
  hasOwnPage: boolean;
  /** The task in which it was made, while that exists. */
  chatId: string | null;
  refresh: DashboardRefresh | null;
  /** The folder in which its data lies and a refresh works. */
  folder: string | null;
}

export const refreshPlanSchema = z.object({
  id: z.string(),
  /** 0 is Sunday. Without a day, the dashboard is refreshed daily. */
  weekday: z.int().min(0).max(6).optional(),
  time: z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/),
  timeZone: z.string(),
  /** What the agent may do unasked. */
  access: agreedAccessSchema,
});
export type RefreshPlan = z.infer<typeof refreshPlanSchema>;

/** Says that a dashboard has changed. */
export interface DashboardChange {
  id: string;
  /** The task beside which it should open, if any. */
  showIn?: string;
  name?: string;
}
