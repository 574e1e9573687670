import type { CapabilityDescriptor, CapabilityResult } from '#main/lib/capabilities/capability.ts';
import { isRecord } from '#shared/json.ts';
import type { TextKey, Translator } from '#shared/locale/translate.ts';
import { titleOfTool } from '#shared/mcp/tool-title.ts';
import { translateIfKnown } from '../navigation/breadcrumb.ts';

interface MetaRow {
  key: 'operation' | 'name';
  label: string;
  value: string;
}

interface ChangedField {
  field: string;
  label?: string;
  before?: unknown;
  after?: unknown;
  format?: string;
}

export interface ActionPresentation {
  summary: string;
  /** Names what the action was about. */
  object: string;
  meta?: MetaRow[];
  changes?: ChangedField[];
  /** The picture of a code that the user has to scan, as a data URL. */
  qrCode?: string;
}

/** The parts of a key that name an area, never an object. */
const containerSegments = new Set([
  'nuvikwork',
  'settings',
  'connector',
  'builtin',
  'market',
  'custom',
  'mcp',
  'channels',
  'cron',
]);

const summaryKeys: Readonly<Record<string, TextKey>> = {
  open: 'devizovev-connector.openedPageInApp',
  enable: 'devizovev-connector.enabledSummary',
  install: 'devizovev-connector.enabledSummary',
  disable: 'devizovev-connector.disabledSummary',
  uninstall: 'devizovev-connector.disabledSummary',
  connect: 'devizovev-connector.connectedSummary',
  disconnect: 'devizovev-connector.disconnectedSummary',
  execute: 'devizovev-connector.executeSummary',
  add: 'devizovev-connector.addSummary',
  remove: 'devizovev-connector.removeSummary',
};

export function getActionPresentationSummary(action: string, t: Translator): string {
  const key = Object.hasOwn(summaryKeys, action) ? summaryKeys[action] : undefined;
  return key ? t(key) : buildSummary({ success: true }, t);
}

/** Says in one sentence how an action ended. */
export function buildSummary({ success, message, error }: CapabilityResult, t: Translator): string {
  return success
    ? message || t('devizovev-connector.doneSummary')
    : error || t('devizovev-connector.unknownError');
}

/** Returns the most specific name that is known: from the result, the key or the capability. */
export function getActionObjectTitle(
  key: string,
  { data }: CapabilityResult,
  descriptor: Pick<CapabilityDescriptor, 'title'> | undefined,
  t: Translator,
): string {
  if (isRecord(data)) {
    for (const name of [data.displayName, data.name, data.title]) {
      if (typeof name === 'string' && name.trim()) return name.trim();
    }
  }
  const segment = key.split('.').findLast(Boolean);
  if (segment && !containerSegments.has(segment)) return segment;
  return (descriptor && translateIfKnown(descriptor.title, t)) || humanizeKeyTitle(key);
}

/** Returns the picture of a code that the user has to scan. Only the result view can show it. */
export function findQrCode(data: unknown): string | undefined {
  const image = isRecord(data) ? data.qrcodeImg : undefined;
  return typeof image === 'string' && image.startsWith('data:image/') ? image : undefined;
}

/** Turns a key into words: "nuvikwork.settings.voice_input" becomes "Voice input". */
export function humanizeKeyTitle(key: string): string {
  return titleOfTool(key.split('.').findLast(Boolean) ?? key);
}

export function buildOperationMeta(
  action: string,
  params: Record<string, unknown> | undefined,
  t: Translator,
): MetaRow[] | undefined {
  const key =
    action === 'execute' ? 'operation' : ['add', 'remove'].includes(action) ? 'name' : undefined;
  const value = key && params?.[key];
  if (!key || typeof value !== 'string' || !value.trim()) return undefined;
  return [{ key, label: t(`devizovev-connector.meta.${key}`), value: value.trim() }];
}

export function buildUpdatePresentationChanges(data: unknown): ChangedField[] {
  if (!isRecord(data) || !Array.isArray(data.changedFields)) return [];
  return data.changedFields.filter(isRecord).flatMap((change) => {
    const { field, label, before, after, format } = change;
    if (typeof field !== 'string' || !field) return [];
    return {
      field,
      ...(typeof label === 'string' && { label }),
      ...('before' in change && { before }),
      ...('after' in change && { after }),
      ...(typeof format === 'string' && format && { format }),
    };
  });
}
