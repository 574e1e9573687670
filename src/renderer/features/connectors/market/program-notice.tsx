import { Download } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorProgram } from '#shared/mcp/programs.ts';

interface ProgramNoticeProps {
  program: ConnectorProgram;
  /** Whether the application has failed to install it. */
  hasFailed: boolean;
}

/** Says which missing program a connector needs, and where it comes from. */
export function ProgramNotice({ program, hasFailed }: ProgramNoticeProps) {
  const { name, url, isInstallable } = program;
  const isOurs = isInstallable && !hasFailed;
  return (
    <Notice
      tone={isOurs ? 'info' : 'warning'}
      action={
        !isOurs &&
        url && (
          <Button size="small" icon={Download} onClick={() => void openExternal(url)}>
            {t('connectors.failure.getProgram', { program: name })}
          </Button>
        )
      }
    >
      {t(isOurs ? 'connectors.market.bringsProgram' : 'connectors.market.needsProgram', {
        program: name,
      })}
    </Notice>
  );
}
