/*
 * Joins the English families into one frozen map from key to text.
 */
import { joinFamilies } from './catalogue.ts';
import * as families from './en/index.ts';

export const en = joinFamilies(families);
