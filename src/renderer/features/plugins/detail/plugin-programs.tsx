import { RequestText } from '#renderer/platform/design/request-text.tsx';
import type { PluginProgram } from '#shared/plugins/plugin-records.ts';

/** Shows what a plugin runs on this computer. */
export function PluginPrograms({ programs }: { programs: readonly PluginProgram[] }) {
  return (
    <div className="flex flex-col gap-3">
      {programs.map((program, index) => (
        <RequestText key={index} {...program} />
      ))}
    </div>
  );
}
