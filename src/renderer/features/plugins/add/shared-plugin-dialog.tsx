import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { SharedPackageLoading } from '#renderer/platform/market/shared-package-loading.tsx';
import { ChosenPluginDialog } from './chosen-plugin-dialog.tsx';

interface SharedPluginDialogProps {
  shareId: string;
  onInstalled: (folderName: string) => void;
  onClose: () => void;
}

/** Fetches a plugin that somebody has shared, and installs it if the user agrees. */
export function SharedPluginDialog({ shareId, onInstalled, onClose }: SharedPluginDialogProps) {
  const { plugins } = useRpc();
  const { data, error } = useQuery({
    queryKey: ['shared-plugin', shareId],
    queryFn: () => plugins.selectSharedPlugin.mutate({ shareId }),
    staleTime: Infinity,
    gcTime: 0,
    retry: false,
  });
  if (!data) return <SharedPackageLoading error={error} onClose={onClose} />;
  return <ChosenPluginDialog chosen={data} onInstalled={onInstalled} onClose={onClose} />;
}
