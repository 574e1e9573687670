import { useQuery } from '@tanstack/react-query';
import { SquareTerminal } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';

/** Returns the command-line tools that a message can mention. The agent then learns how to use them. */
export function useToolItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { cliConnectors } = useRpc();
  const { data = [] } = useQuery({
    ...cliConnectors.listMentionable.queryOptions(),
    enabled: isOpen,
    refetchOnMount: 'always',
  });
  return data.map(({ id, name, commands, skillNames }) => {
    // These characters would end the label or the token.
    const label = name.replaceAll(/[:[\]\r\n]/g, ' ').trim() || id;
    return {
      icon: SquareTerminal,
      name,
      keyword: [id, ...commands].join(' '),
      detail: commands.join(', '),
      skillNames,
      mention: { label: `@${label}`, token: `@[mcp-server:${id}:${label}]` },
    };
  });
}
