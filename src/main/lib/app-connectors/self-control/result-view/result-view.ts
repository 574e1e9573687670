import type { ReadResourceResult } from '@modelcontextprotocol/client';
import { MCP_APP_HTML_TYPE } from '#main/lib/mcp/apps/html-resource.ts';
import {
  QUERY_UI_LOCALE_RESOURCES,
  toInlineScriptLiteral,
} from '#main/lib/texts/query-page-locales.ts';
import { RESULT_VIEW_URI } from '#shared/app-connectors/self-control-tools.ts';
import { QUERY_UI_CUSTOM_RENDERER_SCRIPT } from './custom-renderers.ts';
import { runResultView } from './view-script.ts';

const style = `
:root {
  color-scheme: light;
  font: 14px/1.5 -apple-system, 'Segoe UI Variable Text', 'Segoe UI', 'Inter', 'Noto Sans', 'Ubuntu',
    'Cantarell', 'Liberation Sans', system-ui, sans-serif;
}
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
  return `<!doctype html>
<html>
<meta charset="utf-8">
<style>${style}</style>
<main></main>
<script>
{
${QUERY_UI_CUSTOM_RENDERER_SCRIPT}
(${String(runResultView)})(${toInlineScriptLiteral(QUERY_UI_LOCALE_RESOURCES)}, renderCustomContent);
}
</script>
</html>`;
}
