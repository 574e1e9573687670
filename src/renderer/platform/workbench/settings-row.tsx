import type { ComponentProps, ReactNode } from 'react';
import { Card } from '../design/card.tsx';
import { classNames } from '../design/class-names.ts';
import { Select } from '../design/select.tsx';

/** Renders related settings rows as a group. Groups without a title keep together. */
export function SettingsGroup({ title, children }: { title?: string; children: ReactNode }) {
  return (
    <section
      className={classNames(
        'mb-8',
        !title && '[div:has(>section)+&]:-mt-5 [section:not(:has(>h3))+&]:-mt-5',
      )}
    >
      {title && <h3 className="mb-2 font-medium">{title}</h3>}
      <Card className="divide-y divide-line">{children}</Card>
    </section>
  );
}

interface SettingsRowProps {
  title: string;
  /** Explains the setting where the title is not enough. */
  text?: string;
  /** The control. Its accessible name should match the row's title. */
  children: ReactNode;
}

export function SettingsRow({ title, text, children }: SettingsRowProps) {
  return (
    <div className="flex min-h-14 flex-wrap items-center gap-x-6 gap-y-2 px-4 py-2.5">
      <div className="min-w-40 flex-1">
        <p>{title}</p>
        {text && <p className="text-small text-muted">{text}</p>}
      </div>
      {children}
    </div>
  );
}

interface SettingsChoiceProps<Value extends string> extends Omit<
  ComponentProps<typeof Select<Value>>,
  'label' | 'isLabelHidden'
> {
  title: string;
  text?: string;
}

/** Renders a settings row with a choice between a few values. */
export function SettingsChoice<Value extends string>(props: SettingsChoiceProps<Value>) {
  const { title, text, ...select } = props;
  return (
    <SettingsRow title={title} text={text}>
      <Select label={title} isLabelHidden {...select} />
    </SettingsRow>
  );
}
