import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { VmStartErrorDialog } from './start-error-dialog.tsx';

const hasVirtualMachine = /^(?:mac|win)/i.test(navigator.platform);

export const virtualMachineContribution: WorkbenchContribution = {
  id: 'workbench.contrib.virtualMachine',
  render: hasVirtualMachine ? { 'global-dialogs': VmStartErrorDialog } : {},
};
