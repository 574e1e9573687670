import * as z from 'zod';
import { uiActionSchema } from '../ui/ui-actions.ts';
import type { UiControlService } from '../ui/ui-control-service.ts';
import { type ControlTool, defineControlTool } from './control-tool.ts';

const session = { session_id: z.string().describe('From ui_open') };
const surface = { ...session, surface_id: z.string().describe('From ui_windows') };
const pixels = z.number().min(0).max(20_000);
const crop = z.strictObject({
  x: pixels,
  y: pixels,
  width: pixels.min(1),
  height: pixels.min(1),
});

/** The tools with which a program looks at the application's windows and operates them. */
export function createUiTools(service: UiControlService): ControlTool[] {
  return [
    defineControlTool({
      name: 'ui_open',
      description:
        "Begin to control the application's windows. One program can do that at a time; a new session ends the one before.",
      input: z.strictObject({}),
      run: (_input, { instance }) => service.openSession(instance),
    }),
    defineControlTool({
      name: 'ui_windows',
      description: 'List the windows',
      input: z.strictObject(session),
      isReadOnly: true,
      run: (input, { instance }) => service.surfaces(input.session_id, instance),
    }),
    defineControlTool({
      name: 'ui_observe',
      description: 'List what can be operated in a window. Observe again after each change.',
      input: z.strictObject(surface),
      isReadOnly: true,
      run: (input, { instance }) => service.observe(input.session_id, instance, input.surface_id),
    }),
    defineControlTool({
      name: 'ui_act',
      description: 'Click, type, press a key, scroll or choose an option in an observed window',
      input: z.strictObject({
        ...session,
        driver_ref: z.string().describe('From ui_observe'),
        action: uiActionSchema,
        operation_id: z
          .string()
          .min(1)
          .max(200)
          .optional()
          .describe('Repeating it does not act twice'),
      }),
      run: ({ session_id: id, driver_ref: observation, action, operation_id: operationId }, call) =>
        service.act(id, call.instance, { observation, action, operationId }),
    }),
    defineControlTool({
      name: 'ui_operation',
      description: 'Read how far an action has come',
      input: z.strictObject({ ...session, operation_id: z.string() }),
      isReadOnly: true,
      run: (input, { instance }) =>
        service.readOperation(input.session_id, instance, input.operation_id),
    }),
    defineControlTool({
      name: 'ui_screenshot',
      description:
        'Take a picture of a window, or of a part of it in CSS pixels. Get the image with ui_image.',
      input: z.strictObject({ ...surface, crop: crop.optional() }),
      isReadOnly: true,
      run: ({ session_id: id, surface_id: surfaceId, crop: part }, { instance }) =>
        service.screenshot(id, instance, { surfaceId, crop: part }),
    }),
    defineControlTool({
      name: 'ui_image',
      description: 'Get the image of a screenshot',
      input: z.strictObject({ ...session, asset_id: z.string() }),
      isReadOnly: true,
      run: (input, { instance }) => service.readImage(input.session_id, instance, input.asset_id),
    }),
    defineControlTool({
      name: 'ui_stop_media',
      description: 'Pause everything that plays in a window',
      input: z.strictObject(surface),
      run: (input, { instance }) => service.stopMedia(input.session_id, instance, input.surface_id),
    }),
  ];
}
