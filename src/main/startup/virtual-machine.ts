import { startVirtualMachine } from '#main/lib/host-tools/vm/start.ts';
import { createVmInfoHandler, vmAddresses } from '#main/lib/host-tools/vm/vm-info-tool.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';

/** Connects the virtual machine to the tool gateway and starts it if it is the chosen environment. */
export function startLinkedVirtualMachine(): AsyncDispose {
  const postInfo = createVmInfoHandler(vmAddresses, createCategoryLogger('VirtualMachine'));
  return startVirtualMachine({
    addresses: vmAddresses,
    mcp: {
      start: () => getMcpRuntime().startVmBinding(postInfo),
      stop: () => getMcpRuntime().stopVmBinding(),
    },
  });
}
