/*
 * Wraps the day picker in the look of the kit and in the language of the interface. The class
 * table is built once when the module loads, reusing the button's classes, and each calendar lays
 * the caller's props over these defaults.
 */
import type { Locale as DateLocale } from 'date-fns';
import type { ComponentProps } from 'react';
import { type ChevronProps, DayPicker } from 'react-day-picker';
import { enUS, ko } from 'react-day-picker/locale';
import { useI18n } from '../i18n-provider.tsx';
import { buttonVariants } from './button.tsx';
import { cn } from './class-names.ts';
import { Icon } from './icon.tsx';

export type CalendarProps = ComponentProps<typeof DayPicker>;

const nav = buttonVariants({ variant: 'outline', size: 'icon-xs' });
/**
 * The keys are the picker's names for its parts and states. The exclamation marks make a class
 * important, so that it wins over the button classes on the same element.
 */
const look = {
  root: 'w-fit text-ui',
  months: 'relative flex flex-wrap gap-4',
  month: 'flex flex-col gap-3',
  month_caption: 'flex h-6 items-center justify-center font-medium',
  nav: 'absolute inset-x-0 top-0 flex justify-between',
  button_previous: nav,
  button_next: nav,
  month_grid: 'border-collapse',
  weekday: 'size-8 text-meta font-normal text-muted-foreground',
  day: 'p-0 text-center',
  day_button: cn(buttonVariants({ variant: 'ghost' }), 'size-8! px-0! font-normal! tabular-nums'),
  selected: '[&>button]:bg-primary [&>button]:text-primary-foreground',
  today: '[&>button]:font-semibold! not-data-selected:[&>button]:text-primary',
  outside: 'text-muted-foreground opacity-40',
  disabled: 'text-muted-foreground opacity-40',
  range_middle: 'bg-primary/15 [&>button]:bg-transparent! [&>button]:text-foreground!',
  hidden: 'invisible',
};

/**
 * Any orientation other than 'left' gets the right-hand arrow.
 */
function Chevron({ orientation }: ChevronProps) {
  return <Icon name={orientation === 'left' ? 'chevronLeft' : 'chevronRight'} />;
}

export function Calendar({ locale, showOutsideDays = true, className, classNames, ...rest }: CalendarProps) {
  const language = useI18n().locale;
  // A locale from the caller goes first; otherwise Korean is used for 'ko' and US English for
  // every other language.
  const dateLocale: Partial<DateLocale> = locale ?? (language === 'ko' ? ko : enUS);
  // Class names are replaced by key, not joined: passing day: 'x' drops 'p-0 text-center'. The
  // remaining props are spread last, so a caller can also override the Sunday start or the whole
  // components object, arrow included.
  return (
    <DayPicker
      locale={dateLocale}
      weekStartsOn={0}
      showOutsideDays={showOutsideDays}
      className={cn('p-1', className)}
      classNames={{ ...look, ...classNames }}
      components={{ Chevron }}
      {...rest}
    />
  );
}
