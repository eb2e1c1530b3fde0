/*
 * Remembers which skill texts the user has approved, as records of a name and the SHA-256 of the
 * text. Both the question and the saving start from the same read, which yields an empty list
 * unless the file is trusted. Saving replaces or adds one record under the file lock and writes
 * the whole list back.
 */
import { join } from 'node:path';
import { CodedError } from '../../shared/coded-error.ts';
import { isRecord } from '../../shared/is-record.ts';
import { sha256Hex } from '../files/digest.ts';
import { withFileLock } from '../files/file-lock.ts';
import { readTrustedConfigFile } from '../home/trust/config-trust.ts';
import { CONFIG_TRUST_FILES } from '../home/trust/config-trust-items.ts';
import { writeTrustedConfigFile } from '../home/trust/config-trust-write.ts';
import { qorHome } from '../home/qor-home.ts';
import type { ApprovalAuthority } from '../permissions/contracts.ts';

interface ApprovedSkill {
  readonly name: string;
  readonly sha256: string;
  readonly approvedAt: string;
}

interface SkillApprovalsFile {
  approvedSkills: ApprovedSkill[];
}

/**
 * Which instructions the user has agreed to, by their content. Another program could write that file, too: as long as the
 * user has not looked at it, nothing in it counts and nothing is added.
 */
export class SkillApprovalsStore {
  readonly #filePath: string;

  constructor(filePath: string = join(qorHome(), CONFIG_TRUST_FILES.skillApprovals)) {
    this.#filePath = filePath;
  }

  async isApproved(name: string, content: string): Promise<boolean> {
    const approved = this.#read().approvedSkills.find((skill) => skill.name === name);
    // Without a record the left side is undefined, which equals no digest. A text that was edited
    // has another digest, so its earlier approval no longer counts.
    return approved?.sha256 === sha256Hex(content);
  }

  async approve(name: string, content: string, authority?: ApprovalAuthority): Promise<void> {
    await withFileLock(this.#filePath, () => {
      // Read inside the lock, so that a record which another holder of the lock has just saved is
      // in the list that is written back.
      const file = this.#read();
      const entry: ApprovedSkill = { name, sha256: sha256Hex(content), approvedAt: new Date().toISOString() };
      const at = file.approvedSkills.findIndex((skill) => skill.name === name);
      if (at === -1) file.approvedSkills.push(entry);
      else file.approvedSkills[at] = entry;
      const text = `${JSON.stringify(file, null, 2)}\n`;
      // A function and not a value, so the authority is judged when the writer asks and not when
      // the text was built. A call without an authority may commit.
      const shouldCommit = () => authority?.isCurrent() ?? true;
      if (!writeTrustedConfigFile(this.#filePath, 'save the approval of a skill', text, { shouldCommit })) {
        throw new CodedError('skill-approval-stale', 'Skill approval authority is unavailable');
      }
    });
  }

  #read(): SkillApprovalsFile {
    const file = readTrustedConfigFile(this.#filePath);
    const text = file.status === 'trusted' ? file.bytes.toString('utf8') : '';
    // A blank text means no approvals; a text that is not JSON throws, and approve then writes
    // nothing.
    const value: unknown = text.trim() === '' ? {} : JSON.parse(text);
    const list = isRecord(value) && Array.isArray(value['approvedSkills']) ? value['approvedSkills'] : [];
    // Records without a string for name and digest are dropped here, and the next approve writes
    // the list without them.
    return { approvedSkills: list.filter(isApprovedSkill) };
  }
}

const isApprovedSkill = (value: unknown): value is ApprovedSkill =>
  isRecord(value) && typeof value['name'] === 'string' && typeof value['sha256'] === 'string';
