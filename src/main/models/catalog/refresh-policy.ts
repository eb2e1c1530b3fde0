import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { envForcedStringForSettingsPath } from '../../../shared/env-backed-settings.ts';
import { isRecord } from '../../../shared/is-record.ts';
import { qorHome } from '../../home/qor-home.ts';

// Whoever deploys Qor can forbid the download of model data, whatever its user has set.

/** Where model data is published. Empty: nowhere yet, and nothing is asked. */
export const MODEL_CATALOG_URL: string = '';

export interface DeploymentPolicy {
  modelCatalogRefresh?: 'off';
}

const deploymentPolicyFile = (): string => join(qorHome(), 'deployment-policy.json');

/** A policy that is there but cannot be read forbids: it may have been written to do so. */
export async function readDeploymentPolicy(path = deploymentPolicyFile()): Promise<DeploymentPolicy> {
  try {
    const value: unknown = JSON.parse(await readFile(path, 'utf8'));
    if (isRecord(value)) return value.modelCatalogRefresh === 'off' ? { modelCatalogRefresh: 'off' } : {};
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
  }
  return { modelCatalogRefresh: 'off' };
}

export interface CatalogRefreshDecision {
  enabled: boolean;
  decidedBy: 'deployment policy' | 'environment' | 'setting' | 'no address';
}

export function resolveCatalogRefreshDecision(given: {
  setting: 'auto' | 'off';
  policy: DeploymentPolicy;
  url: string;
}): CatalogRefreshDecision {
  if (given.policy.modelCatalogRefresh === 'off') return { enabled: false, decidedBy: 'deployment policy' };
  if (envForcedStringForSettingsPath('llm.modelCatalogRefresh') === 'off') {
    return { enabled: false, decidedBy: 'environment' };
  }
  if (given.url === '') return { enabled: false, decidedBy: 'no address' };
  return { enabled: given.setting !== 'off', decidedBy: 'setting' };
}
