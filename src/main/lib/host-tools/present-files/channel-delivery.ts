import type { CallToolResult } from '@modelcontextprotocol/server';
import type { Dispose } from '#shared/async/disposable.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { firstText, textResult } from '../registry/tool-results.ts';
import type { BuiltinTool } from '../registry/builtin-tool-registry.ts';
import {
  createPresentFilesTool,
  handlePresent,
  type PresentDeps,
  type PresentInput,
} from './present-files-tool.ts';

type Deliver = (files: { hostPath: string; fileName?: string }[]) => Promise<unknown>;
type FindDelivery = (subChatId: string) => Deliver | undefined;

interface DeliveryDeps extends PresentDeps {
  /** Sends the files to the turn's conversation on a chat platform, and returns a status for each. */
  deliver: Deliver;
}

const instruction =
  'Local artifact cards are available. Only claim IM delivery for files with status=sent. Do not regenerate files if delivery fails; retry delivery only when requested. Pending or unconfirmed delivery must not be retried automatically.';

let findDelivery: FindDelivery = () => undefined;

/** Also sends presented files to the chat platform from which the turn came, until disposed. */
export function provideChannelDelivery(find: FindDelivery): Dispose {
  findDelivery = find;
  return () => {
    if (findDelivery === find) findDelivery = () => undefined;
  };
}

/** Creates the tool that presents files where the user reads the answer. */
export function createDeliveringPresentTool(deps: PresentDeps): BuiltinTool {
  return createPresentFilesTool(deps, (input, call) => {
    const deliver = findDelivery(call.subChatId);
    return deliver
      ? presentAndDeliver(input, call, { ...deps, deliver })
      : handlePresent(input, call, deps);
  });
}

/** Presents files as cards and then delivers them. `fileNames` maps the agent's paths to names in the channel. */
export async function presentAndDeliver(
  input: PresentInput,
  call: HostToolCall,
  deps: DeliveryDeps,
  fileNames: ReadonlyMap<string, string> = new Map(),
): Promise<CallToolResult> {
  const result = await handlePresent(input, call, deps);
  if (result.isError || !result.structuredContent) return result;
  const { presentedFiles, rejectedFiles } = result.structuredContent;
  const channel = await deps.deliver(
    presentedFiles.map((file) => ({
      hostPath: file.host_path,
      fileName: fileNames.get(file.original_vm_path),
    })),
  );
  const paths = presentedFiles.map((file) => file.vm_path);
  const delivery = { local: { status: 'presented', paths, rejectedFiles }, channel, instruction };
  return {
    ...result,
    ...textResult(`${firstText(result)}\n\nDelivery: ${JSON.stringify(delivery)}`),
    structuredContent: { presentedFiles, rejectedFiles, delivery },
  };
}
