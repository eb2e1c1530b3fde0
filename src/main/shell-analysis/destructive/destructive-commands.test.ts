/*
 * Checks the destructive-command test against two tables of short command lines, one whose cases
 * must count as destructive and one whose cases must not. Each case is cut at blanks into an argv
 * and becomes a test named after its own text. The last test writes its argv arrays out by hand,
 * because they hold words with several blanks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isDestructiveCommandArgv } from './destructive-commands.ts';

/** "?" stands for a word that is only known at run time. */
const argvOf = (text: string) => text.split(' ').map((word) => (word === '?' ? undefined : word));

for (const text of `
  rm -rf dir|rm -f file|rm --no-preserve-root x|rm --recur x|rm ?|command rm -rf src|env A=1 rm -rf src|exec rm -rf src
  sudo -u root rm -r x|su -c rm\u00a0-rf|xargs rm -f|nice ?|watch -n 1 rm -f x|busybox rm -r x
  dd if=a of=/dev/sda|dd ?|mkfs.ext4 /dev/sda|chmod -R 755 dir|chmod 777 f|chmod u+s f|chmod --ref=a b
  find . -exec rm -rf {} ;|find . -delete|find . -execdir git reset --hard ;
  git push origin +main|git push origin :main|git push -f|git clean -fd|git -C x reset --har|git checkout file.txt
  git checkout -b new main extra|git restore file|git restore --staged --worktree f|git stash drop|git rm f
  git mv -f a b|git filter-branch|git worktree remove -f x|git ?|git branch -D x|git tag -d v1|git fetch --prune
  tee log|kubectl apply --prune -f x|kubectl -n a delete pod x|aws s3 rm s3://b/k|aws ec2 terminate-instances
  docker system prune|docker compose down -v|gh repo delete x|gh api -X delete x|gh api --method=DELETE x
  helm uninstall x|terraform destroy|terraform state|terraform apply -destroy|rsync -a --del a b|ln -sf a b
  npm unpub x|redis-cli FLUSHALL`
  .split(/[|\n]/)
  .map((line) => line.trim())
  .filter(Boolean)) {
  // The no-break space survives the split at blanks and turns into a plain one only here, so `su
  // -c` gets the single word "rm -rf" as code for a shell.
  test(`destructive: ${text}`, { todo: text.startsWith('npx') && 'unknown programs are not judged' }, () =>
    assert.equal(isDestructiveCommandArgv(argvOf(text).map((word) => word?.replace('\u00a0', ' '))), true),
  );
}

// Several cases differ from a destructive one in a single detail: `tee -a` appends, `git rm
// --cached` leaves the file in place, and after `--` the text -rf is a file name.
for (const text of `
  rm file|rm -- -rf|dd if=a|chmod -w file|chmod 644 f|chmod u+x,g+w f|find . -exec ls {} ;|find . -name *.tmp
  git|git push origin main|git clean -n|git checkout -b new main|git restore --staged file|git stash|git status
  git rm --cached f|git commit -m rm|tee -a log|tee|kubectl get pods|aws s3 ls|docker ps|gh pr list|gh api x
  helm list|terraform plan|rsync -a a b|ln -s a b|npm test|redis-cli get x|echo rm -rf|grep -rf rm x|env`
  .split(/[|\n]/)
  .map((line) => line.trim())
  .filter(Boolean)) {
  test(`not destructive: ${text}`, () => assert.equal(isDestructiveCommandArgv(argvOf(text)), false));
}

// `watch` hands its word to a shell, so that text is searched for commands; a commit message is an
// argument that git merely stores.
test('a wrapper whose text speaks of removal is, data that does is not', () => {
  assert.equal(isDestructiveCommandArgv(['watch', 'date; rm -rf x']), true);
  assert.equal(isDestructiveCommandArgv(['git', 'commit', '-m', 'no more rm -rf x']), false);
});
