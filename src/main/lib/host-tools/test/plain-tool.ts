import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import { everybody, noSubject } from '../registry/tool-declaration.ts';

/** What a tool must say about itself, for tests in which only its work matters. Its calls need approval. */
export const plainTool = {
  title: 'run',
  icon: 'plug',
  subject: noSubject,
  audience: everybody,
  needsApproval: true,
  inputSchema: { type: 'object' },
} as const satisfies Omit<BuiltinTool, 'name' | 'run'>;
