// Loaded on first use; the bundler names the resource after this file.
import { joinFamilies } from './catalogue.ts';
import * as families from './ko/index.ts';

export const ko = joinFamilies(families);
