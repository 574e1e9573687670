import { useQuery } from '@tanstack/react-query';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SECURITY_SCREEN_EVENTS } from '#shared/tracking-events/security.ts';
import { useSecurityCenterTracking } from './security-tracking.ts';
import { VmBackendPanel } from './vm-backend-panel.tsx';

const page = 'legacy_sandbox';

/** Renders the virtual machine's settings, only for those who still use it. */
export default function LegacySandboxSection() {
  const enabled = /^(?:mac|win)/i.test(navigator.platform);
  const { data: isInUse } = useQuery({ ...useRpc().settings.getVmBackend.queryOptions(), enabled });
  const { send } = useSecurityCenterTracking();
  const [expanded, setExpanded] = useState(false);
  useEffect(() => {
    if (isInUse) send(SECURITY_SCREEN_EVENTS.SETTINGS_LEGACY_SECURITY_ENVIRONMENT_EXP, { page });
  }, [isInUse, send]);
  if (!isInUse) return null;
  const toggle = (): void => {
    send(SECURITY_SCREEN_EVENTS.SETTINGS_LEGACY_SECURITY_ENVIRONMENT_CLK, {
      page,
      expanded: !expanded,
    });
    setExpanded(!expanded);
  };
  return (
    <section className="flex flex-col gap-2">
      <Button
        kind="quiet"
        className="self-start"
        icon={expanded ? ChevronDown : ChevronRight}
        aria-expanded={expanded}
        onClick={toggle}
      >
        {t('securityCenter.legacy.title')}
      </Button>
      {expanded && <VmBackendPanel isOn={isInUse} />}
    </section>
  );
}
