/**
 * The groups of the style panel: a domain's options as the registry declares them, without those that live on the
 * reading bar. Groups without options are left out.
 */

import { specOf } from '../text/domains.ts';
import { OPTION_GROUPS, type OptionSpec, optionSpecs } from './display-options.ts';

export interface PanelGroup {
  readonly id: string;
  readonly label: string;
  /** In the domain's order. */
  readonly options: readonly OptionSpec[];
}

export function panelGroupsFor(domain?: string | null): PanelGroup[] {
  const offered = optionSpecs(specOf(domain).options).filter((spec) => !spec.bar);
  return OPTION_GROUPS.map(({ id, label }) => ({
    id,
    label,
    options: offered.filter((spec) => spec.group === id),
  })).filter((group) => group.options.length > 0);
}
