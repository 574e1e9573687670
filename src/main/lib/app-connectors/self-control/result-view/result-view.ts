import type { ReadResourceResult } from '@modelcontextprotocol/client';
import { MCP_APP_HTML_TYPE } from '#main/lib/mcp/apps/html-resource.ts';
import { RESULT_VIEW_URI } from '#shared/app-connectors/self-control-tools.ts';
import { createTranslator, type TextKey } from '#shared/locale/translate.ts';
import { QUERY_UI_CUSTOM_RENDERER_SCRIPT } from './custom-renderers.ts';
import { type ResultViewLabels, runResultView } from './view-script.ts';

const fieldLabels = {
  language: 'preferences.language.label',
  themeBrightness: 'settings.theme',
  fontStyle: 'settings.font',
  autoLaunchEnabled: 'devizovev-connector.field.autoLaunch',
  preventSleepEnabled: 'devizovev-connector.field.preventSleep',
  closeWindowAction: 'devizovev-connector.field.closeWindow',
  desktopNotificationsEnabled: 'devizovev-connector.field.notifications',
  soundNotificationsEnabled: 'devizovev-connector.field.sounds',
} as const satisfies Record<string, TextKey>;

const valueLabels = {
  system: 'settings.sameAsSystem',
  light: 'settings.light',
  dark: 'settings.dark',
  sans: 'settings.font.sans',
  serif: 'settings.font.serif',
  true: 'devizovev-connector.value.on',
  false: 'devizovev-connector.value.off',
  ask: 'devizovev-connector.value.ask',
  minimize: 'devizovev-connector.value.minimize',
  quit: 'devizovev-connector.value.quit',
} as const satisfies Record<string, TextKey>;

const style = `
:root { color-scheme: light; font: 14px/1.5 system-ui, sans-serif; }
:root[data-theme='dark'] { color-scheme: dark; }
body { margin: 0; padding: 2px 12px 12px; color: CanvasText; }
p { margin: 0; }
.title { font-weight: 600; }
dl { display: grid; grid-template-columns: auto 1fr; gap: 2px 16px; margin: 4px 0 0; }
dt { opacity: 0.7; }
dd { margin: 0; overflow-wrap: anywhere; }
`;

/** Returns the document that shows in the conversation what an agent has changed. */
export async function readResultView(uri: string): Promise<ReadResourceResult> {
  if (uri !== RESULT_VIEW_URI) throw new Error(`Resource not found: ${uri}`);
  return { contents: [{ uri, mimeType: MCP_APP_HTML_TYPE, text: buildResultView() }] };
}

export function buildResultView(): string {
  const labels: ResultViewLabels = { en: translateLabels('en'), zh: translateLabels('zh') };
  return `<!doctype html>
<html>
<meta charset="utf-8">
<style>${style}</style>
<main></main>
<script>
{
${QUERY_UI_CUSTOM_RENDERER_SCRIPT}
(${String(runResultView)})(${toInlineScriptLiteral(labels)}, renderCustomContent);
}
</script>
</html>`;
}

/** Writes a value so that it can end neither the script nor a line in it. */
export function toInlineScriptLiteral(value: unknown): string {
  return JSON.stringify(value).replaceAll(
    /[<\u2028\u2029]/g,
    (character) => String.raw`\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

function translateLabels(language: string): ResultViewLabels[string] {
  const t = createTranslator(language);
  const translate = (keys: Record<string, TextKey>): Record<string, string> =>
    Object.fromEntries(Object.entries(keys).map(([name, key]) => [name, t(key)]));
  return { fields: translate(fieldLabels), values: translate(valueLabels) };
}
