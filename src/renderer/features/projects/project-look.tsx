import { RadioGroup } from 'radix-ui';
import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { projectColors, projectIcons } from '#shared/sidebar/project-records.ts';
import {
  type ProjectColor,
  ProjectIcon,
  type ProjectIconName,
  projectTints,
} from '#renderer/platform/projects/project-icon.tsx';

interface Look {
  icon: ProjectIconName;
  iconColor: ProjectColor;
}

/** Lets the user pick a project's icon and colour. */
export function ProjectLook(props: Look & { onChange: (change: Partial<Look>) => void }) {
  const { icon, iconColor, onChange } = props;
  return (
    <div className="flex flex-col gap-1">
      <p aria-hidden className="font-medium">
        {t('projects.icon')}
      </p>
      <Samples
        label={t('projects.icon')}
        value={icon}
        samples={projectIcons}
        nameOf={(each) => t(`projects.icon.${each}`)}
        onChange={(next) => onChange({ icon: next })}
      >
        {(each) => <ProjectIcon icon={each} iconColor={iconColor} />}
      </Samples>
      <Samples
        label={t('projects.color')}
        value={iconColor}
        samples={projectColors}
        nameOf={(each) => t(`projects.color.${each}`)}
        onChange={(next) => onChange({ iconColor: next })}
      >
        {(each) => (
          <span className={classNames('size-4 rounded-full bg-current', projectTints[each])} />
        )}
      </Samples>
    </div>
  );
}

interface SamplesProps<Value extends string> {
  label: string;
  value: Value;
  samples: readonly Value[];
  nameOf: (value: Value) => string;
  onChange: (value: Value) => void;
  children: (value: Value) => ReactNode;
}

function Samples<Value extends string>(props: SamplesProps<Value>) {
  const { label, value, samples, nameOf, onChange, children } = props;
  return (
    <RadioGroup.Root
      aria-label={label}
      value={value}
      onValueChange={(next) => onChange(next as Value)}
      className="-mx-2 flex flex-wrap"
    >
      {samples.map((each) => (
        <RadioGroup.Item
          key={each}
          value={each}
          aria-label={nameOf(each)}
          className="flex size-8 items-center justify-center rounded-control transition-colors hover:bg-hover data-[state=checked]:bg-pressed"
        >
          {children(each)}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
