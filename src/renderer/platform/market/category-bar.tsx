import { RadioGroup } from 'radix-ui';

interface CategoryBarProps<Id extends string> {
  label: string;
  categories: readonly { id: Id; label: string }[];
  value: Id;
  onChange: (id: Id) => void;
}

/** Narrows a market to one category. The first entry should stand for all of them. */
export function CategoryBar<Id extends string>(props: CategoryBarProps<Id>) {
  const { label, categories, value, onChange } = props;
  return (
    <RadioGroup.Root
      aria-label={label}
      value={value}
      onValueChange={(id) => onChange(id as Id)}
      orientation="horizontal"
      className="mb-4 flex flex-wrap gap-1.5"
    >
      {categories.map((category) => (
        <RadioGroup.Item
          key={category.id}
          value={category.id}
          className="h-7 rounded-full border border-line px-3 text-small text-muted transition-colors hover:border-line-strong hover:text-ink data-[state=checked]:border-accent data-[state=checked]:bg-accent-soft data-[state=checked]:text-ink"
        >
          {category.label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  );
}
