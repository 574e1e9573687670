import { useEffect, useEffectEvent, useId } from 'react';
import { t } from '../../locale/t.ts';
import type { ToolbarRequest, ViewerToolbarHost } from '../../workbench/toolbar-host.ts';

export type Zoom = number | 'fit';

const levels = [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2, 3, 4];

/** Gives a built-in viewer the toolbar's zoom control. It is hidden while `zoom` is undefined. */
export function useToolbarZoom(
  toolbar: ViewerToolbarHost,
  zoom: { value: number; fitting: boolean } | undefined,
  onZoom: (zoom: Zoom) => void,
): void {
  const id = useId();
  const answer = useEffectEvent(async (request: ToolbarRequest) => {
    const isZoom = request.action === 'set-zoom';
    if (isZoom) onZoom(request.value);
    const { operationId } = request;
    const result = { operationId, documentKey: id, outcome: isZoom ? 'succeeded' : 'failed' };
    return { registrationId: id, result };
  });
  useEffect(() => {
    const disconnect = toolbar.connect(id);
    toolbar.registerActions({ registrationId: id, send: (request) => answer(request) });
    return disconnect;
  }, [toolbar, id]);
  const { value, fitting } = zoom ?? {};
  useEffect(() => {
    toolbar.setState({
      toolbar: {
        version: 1,
        owner: 'host',
        openEnabled: false,
        revealEnabled: false,
        ...(value && {
          zoom: { value, fitting, levels, enabled: true, fitLabel: t('viewer.fit') },
        }),
      },
    });
  }, [toolbar, value, fitting]);
}
