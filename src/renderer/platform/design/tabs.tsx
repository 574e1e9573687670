import { Tabs as Primitive } from 'radix-ui';
import type { ReactNode } from 'react';

interface Tab<Id extends string> {
  id: Id;
  label: string;
  /** A number after the label, with the words in which screen readers announce it. */
  badge?: { count: number; label: string };
  content: ReactNode;
}

interface TabsProps<Id extends string> {
  label: string;
  tabs: readonly Tab<Id>[];
  value: Id;
  onChange: (id: Id) => void;
}

export function Tabs<Id extends string>({ label, tabs, value, onChange }: TabsProps<Id>) {
  return (
    <Primitive.Root value={value} onValueChange={(id) => onChange(id as Id)}>
      <Primitive.List aria-label={label} className="flex gap-4 border-b border-line">
        {tabs.map((tab) => (
          <Primitive.Trigger
            key={tab.id}
            value={tab.id}
            className="-mb-px h-9 border-b-2 border-transparent text-muted transition-colors hover:text-ink data-[state=active]:border-accent data-[state=active]:font-medium data-[state=active]:text-ink"
          >
            {tab.label}
            {tab.badge && (
              <span className="ml-1.5 text-small font-normal text-muted">
                <span aria-hidden>{tab.badge.count}</span>
                <span className="sr-only">{tab.badge.label}</span>
              </span>
            )}
          </Primitive.Trigger>
        ))}
      </Primitive.List>
      {tabs.map((tab) => (
        <Primitive.Content key={tab.id} value={tab.id} tabIndex={-1} className="pt-4">
          {tab.content}
        </Primitive.Content>
      ))}
    </Primitive.Root>
  );
}
