import { extractSafeDetail } from '../../replies/tool-progress.ts';

/** Returns what a card shows beside the tool's name. Cards leave this computer, so it is free of secrets and paths. */
export function extractToolDetail(toolName: string, input: unknown): string {
  return extractSafeDetail(toolName, input) ?? '';
}
