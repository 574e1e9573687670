import type { ToolContent } from '../tools/tool.ts';

export function textOf(content: ToolContent): string {
  if (typeof content === 'string') return content;
  return content.map((block) => (block.type === 'text' ? block.text : '')).join('\n');
}
