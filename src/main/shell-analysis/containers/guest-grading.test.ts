import assert from 'node:assert/strict';
import { test } from 'node:test';
import { gradeDisposableGuestShellCommand } from './guest-grading.ts';

const commands = {
  destructive: `
    rm notes.txt
    sudo ls
    mkfs.ext4 disk
    echo ok && git clean -n
    npx rimraf && npx -y rm -r dist
    find . -name x -delete
    find . -exec rm {} ;
    rsync -a --delete a b
    git checkout -- a.ts
    git checkout main a.ts
    git checkout .
    git restore a.ts
    git restore --staged --worktree a.ts
    git push origin +main
    git push --force-with-lease
    git rm a.ts
    git -C sub reset --hard
    git stash drop
    python
    python - x
    python -c 'print(1)'
    python /dev/stdin
    node -e 1
    node --print 1
    split --filter=sh a
    awk 'BEGIN { system("x") }'
    make --eval=x
    cat a > /dev/sda
    :(){ :|:& };:`,
  local: `
    ls -la | head -5
    mkdir -p build && cd build
    git checkout main
    git checkout -b feature/x
    git restore --staged a.ts
    git status -uno
    git commit -m 'any text: at all'
    git stash pop
    git stash show stash@{1}
    git clone https://a.b/c.git here
    git log --oneline
    python -V
    python3 script.py --all
    .venv/bin/python -m pytest -q
    python -m pip install -r requirements.txt 'requests[socks]>=2'
    npm ci
    npm run build:prod -- --watch
    npx tsc --noEmit
    yarn build
    uv sync -q -p 3.12
    uv run pytest
    uv python install 3.12
    cargo test --workspace
    go run ./cmd/x --any /thing
    go mod tidy
    gcc -O2 -Wall -o app main.c
    cmake -DCMAKE_BUILD_TYPE=Debug -S . -B build
    cmake --build build -j 4
    tar xzf a.tar.gz
    sed -i s/a/b/ a.txt
    curl -fsSL -o a.tgz https://a.b/a.tgz
    apt-get install -y jq
    ./gradlew build --no-daemon`,
  unlisted: `
    git push
    git clone ext::sh here
    git stash save x
    git commit -m a b
    npx --package x tsc
    python -m twine upload dist/x
    python -m twine.__main__ upload dist/x
    ./tool
    tool
    A=1 npm ci
    npm test "$X"
    yarn --cwd x build
    uv sync x
    gcc -Wl,-z,now main.c
    gcc -fplugin=x.so main.c
    cmake -DCMAKE_C_COMPILER=x -S . -B build
    curl -d @a https://a.b
    curl -K a https://a.b
    curl https://user:pass@a.b
    rsync -a src host:/x
    tar xzf /etc/a.tar
    cat < /dev/tcp/a/80
    f() { ls; }; f
    if`,
} as const;

for (const [grade, text] of Object.entries(commands)) {
  test(`commands that are ${grade} in a container`, () => {
    for (const command of text.trim().split(/\s*\n\s*/)) {
      assert.equal(gradeDisposableGuestShellCommand(command), grade, command);
    }
  });
}
