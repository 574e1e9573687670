import * as z from 'zod';
import { isLoopbackHost } from '../loopback-host.ts';

/** Returns whether reports may go to the address: over https, or to a program on this computer. */
export function isCollectorAddress(address: string): boolean {
  const url = URL.parse(address);
  if (!url || url.username || url.password || url.pathname !== '/' || url.search || url.hash) {
    return false;
  }
  return url.protocol === 'https:' || (url.protocol === 'http:' && isLoopbackHost(url.hostname));
}

/** What happens when the service asks for the logs of this computer. */
export const logRequestAnswerSchema = z.enum(['ask', 'always', 'never']);

export const usageReportChoiceSchema = z.object({
  isOn: z.boolean(),
  /** The address of the collector. If it is empty, nothing is sent. */
  address: z.string().refine((address) => !address || isCollectorAddress(address)),
  /** Absent until the user has chosen, which means "ask". */
  logRequests: logRequestAnswerSchema.optional(),
});

export type UsageReportChoice = z.infer<typeof usageReportChoiceSchema>;

/** What the settings page shows. */
export interface UsageReportState extends UsageReportChoice {
  /** The host that somebody else has named: a variable of this computer, or the organisation's package. */
  presetHost?: string;
  /** When reports last arrived. */
  arrivedAt?: number;
  /** Why the last attempt failed. */
  failure?: string;
  /** What the user's organisation records. */
  audit: { user_log: boolean; agent_log: boolean };
}
