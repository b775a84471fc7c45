import { expect, test } from "vitest";
import { harmlessRepositories } from "../../../testing/harmlessRepositories.ts";
import { gateCommand, gatedRepositories } from "./commandGate.ts";

/** What developers type all day, with the settings that everybody starts with. */
test.each<[string, object, string]>([
  [
    "runs unattended",
    { decision: "auto", danger: false },
    String.raw`
      ls -la
      ls -la src/components
      ls -lhS | wc -l
      ls *.json
      ls -R src 2>/dev/null
      ls {src,test}/*.ts
      pwd
      pwd && ls -la
      whoami
      whoami; hostname; uname -a
      hostname -f
      date
      date +%Y-%m-%d
      date -u "+%Y-%m-%dT%H:%M:%SZ"
      date -d "2 days ago" +%F
      uptime
      echo hello
      echo "done" && git status
      echo $HOME
      echo $PATH
      echo "$PATH" | wc -c
      echo $?
      echo "pid $$"
      printf '%s\n' a b c
      printf "%-10s %s\n" name value
      wc -l src/*.ts
      wc -l *
      du -sh *
      du -sh node_modules
      du -h --max-depth=1 .
      du -d 1 -h | wc -l
      df -h
      df -h / | wc -l
      free -m
      free -h
      nproc
      ps aux
      ps -ef
      ps aux --sort=-%mem
      ps -eo pid,ppid,cmd
      ps -p 1234 -o pid,etime
      lsof -i :3000
      lsof -nP -iTCP -sTCP:LISTEN
      lsof -i tcp:8080
      netstat -tlnp
      which node
      which node npm git
      which -a python3
      file package.json
      file *
      file -b --mime-type logo.png
      stat package.json
      stat -c %s package.json
      stat -f %z package.json
      readlink -f node_modules/.bin/tsc
      realpath ../other
      basename src/app/main.ts .ts
      dirname "$PWD"
      tree -L 2
      tree -L 2 -I node_modules
      tree -a -I 'node_modules|.git' --dirsfirst
      tree src --noreport
      find . -name '*.ts'
      find . -name "*.test.ts" -not -path "./node_modules/*"
      find . -type f -name '*.js' | wc -l
      find . -name '*.ts' ! -path '*/dist/*'
      find src -type f -mtime -1
      find . -maxdepth 2 -type d
      find . -iname '*readme*' -print
      find . \( -name '*.ts' -o -name '*.tsx' \) -newer package.json
      find . -type f -size +10M
      fd -e ts
      fd main src
      fd -H .env
      sha256sum dist/app.zip
      md5sum *.iso
      git status
      git status -s
      git status -sb
      git status --short --branch
      git status --branch --short
      git status --porcelain
      git status -uno
      git branch
      git branch -a
      git branch -vv
      git branch --show-current
      git branch --sort=-committerdate
      git branch -r --merged main
      git branch --list 'feature/*'
      git branch --contains HEAD~3
      git log
      git log --oneline
      git log --oneline -10
      git log --oneline -n 20
      git log -n1
      GIT_PAGER=cat git log
      git log --oneline --graph --all --decorate
      git log --stat -3
      git log --since="2 weeks ago" --oneline
      git log --author=ann --oneline
      git log --pretty=format:"%h %an %s" -5
      git log main..HEAD --oneline
      git log -1 --format=%cd
      git diff --stat
      git diff --stat HEAD~1
      git diff --name-only main...HEAD
      git diff --name-status
      git rev-parse HEAD
      git rev-parse --abbrev-ref HEAD
      git rev-parse --show-toplevel
      git rev-list --count HEAD
      git rev-list --count main..HEAD
      git merge-base main HEAD
      git describe --tags --always
      git describe --tags --abbrev=0
      git shortlog -sn
      git shortlog -sne --all
      git ls-files
      git ls-files | wc -l
      git ls-files '*.ts'
      git ls-files -o --exclude-standard
      git tag
      git tag -l
      git tag --sort=-creatordate
      git tag -l 'v1.*'
      git tag -n
      git stash list
      git remote -v
      git remote show origin
      git remote get-url origin
      git worktree list
      git --no-pager log --oneline -5
      git --no-pager diff --stat
      git -C ../other status
      git -C "$HOME/work/app" status -s
      git -c color.ui=false status
      npm ls
      npm ls --depth=0
      npm ls react
      npm view react version
      npm view react versions --json
      pnpm list --depth 0
      node --version
      node -v
      python --version
      python3 -V
      cargo --version
      docker ps
      docker ps -a
      docker ps --format '{{.Names}}'
      docker images
      docker logs web
      docker logs --tail 100 web
      docker logs -f web
      kubectl get pods
      kubectl get pods -n prod
      kubectl get pods -A -o wide
      kubectl get svc,deploy -n prod
      kubectl get pods -o json
      kubectl get pods -l app=web -w
      kubectl describe pod web-1
      kubectl logs web-1
      kubectl logs -f deploy/web --tail=100
      kubectl logs web-1 -c app --since=10m
      gh pr list
      gh pr list --state open --limit 20
      gh pr list -L 5
      gh pr list --json number,title --jq '.[].title'
      gh pr view 12
      gh pr view 12 --json title,body
      gh pr view --comments
      gh pr checks
      gh pr checks 12 --watch
      gh pr diff 12
      gh issue list --label bug
      gh issue view 5
      gh run list --limit 5
      gh run view 123 --log-failed
      true || echo no
      time ls
      TZ=UTC date
      ls 2>&1
      git log --oneline | wc -l
      git status && git diff --stat && git log --oneline -3
      git log --oneline -5 && echo --- && git status -s
      ls -la; pwd; git branch
      ls;ls
      uname -sr
      arch
      id -u
      sw_vers
      hostname -I
      tree --gitignore
      md5sum a.txt
      ls --help
      git log --oneline --all -- src/app.ts
      git log -1 --pretty=%B
      git log --merges --oneline
      git log --graph --pretty=format:'%C(auto)%h %s'
      git branch -v
      git diff --shortstat
    `,
  ],
  [
    "asks",
    { decision: "ask", danger: false },
    `
      find . -name '*.log' -delete
      git log -p
      git log -p -2 -- src/app.ts
      git log --follow --oneline src/app.ts
      git log -S needle --oneline
      git diff
      git diff --staged
      git diff --cached
      git diff HEAD~1
      git diff src/app.ts
      git show
      git show HEAD --stat
      git show --stat
      git show HEAD:package.json
      git blame src/app.ts
      git add .
      git add -A && git commit -m "Fix the build"
      git commit -m "Add search"
      git commit --amend --no-edit
      git pull
      git pull --rebase
      git fetch
      git fetch --all --prune
      git checkout main
      git checkout -b feature/x
      git switch main
      git merge main
      git config user.name
      git config --get user.email
      npm test
      npm test -- --watch
      npm run build
      npm run lint -- --fix
      npm run
      npm ci
      npm outdated
      npx tsc --noEmit
      pnpm run dev
      yarn
      yarn test
      yarn run build
      node -v && npm -v
      node script.js
      node -e "console.log(1)"
      python3 script.py
      python3 -m pytest
      pytest
      pytest -x -k login
      pytest tests/test_app.py -v
      tsc --noEmit
      make
      make test
      make -j8
      cargo build
      cargo build --release
      cargo test
      cargo test login -- --nocapture
      cargo check
      cargo clippy
      cargo run
      go build ./...
      go test ./...
      go vet ./...
      go run .
      bazel build //...
      bazel test //app:tests
      mvn test
      mvn -q package -DskipTests
      gradle build
      ./gradlew build
      docker build -t app .
      docker compose up -d
      docker compose ps
      docker run -it alpine
      kubectl apply -f deploy.yaml
      gh auth status
      cat package.json
      cat package.json | jq .scripts
      head -20 README.md
      tail -f app.log
      tail -n 50 app.log
      grep -r TODO src
      grep -rn "useState" src --include=*.tsx
      grep needle file.txt | wc -l
      rg TODO
      rg -n needle src
      rg --files | wc -l
      jq .version package.json
      sed -n 1,20p src/app.ts
      sed -i s/a/b/ file.txt
      awk '{print $1}' file.txt
      sort names.txt | uniq -c
      cut -d: -f1 /etc/passwd
      diff a.txt b.txt
      ps aux | grep node
      ls | head
      ls -t | head -1
      env
      printenv PATH
      history
      cd src && ls
      cd ../other && git status
      mkdir -p src/new
      touch notes.txt
      cp a.txt b.txt
      ln -s a b
      brew list
      pip list
      pip3 show requests
      code .
      open .
      export FOO=1
      for f in *.ts; do wc -l $f; done
      test -f package.json && echo yes
      [ -f package.json ] && echo yes
      sleep 5
      time npm test
      nohup npm start &
      NODE_ENV=test npm test
      CI=1 npm test
      LC_ALL=C sort a.txt
      FOO=bar npm test
      git diff | wc -l
      npm run build && npm test
      xxd -l 64 a.bin
      strings a.bin
      node --help
      git log --format='%an' | sort | uniq -c
      git show --name-only HEAD
      git show -s --format=%B HEAD
      git diff --check
      git cherry-pick abc
      git reflog
      git ls-remote
      git ls-tree HEAD
      git count-objects -vH
      git cat-file -p HEAD
    `,
  ],
  [
    "asks with danger",
    { decision: "ask", danger: true },
    `
      find . -name '*.ts' -exec wc -l {} +
      git stash
      git push
      git push -u origin feature/x
      git rebase main
      git reset --hard HEAD
      npm install
      npm i lodash
      pnpm install
      docker exec web ls
      gh pr create --fill
      gh api repos/a/b
      mv a.txt b.txt
      rm -rf dist
      chmod +x run.sh
      curl https://example.com
      wget https://example.com/a
      ssh host
      kill 1234
      lsof -ti:3000 | xargs kill
      sudo apt update
      brew install jq
      pip install requests
      source .env
      ls > out.txt
      echo hi >> notes.txt
      git branch -D old
      git clean -fd
    `,
  ],
])("what %s", (_, verdict, lines) => {
  for (const line of lines.trim().split(/\n\s*/)) {
    const { decision, danger } = gateCommand(line, {
      cwd: "/p",
      repositories: harmlessRepositories(gatedRepositories(line, "/p")),
    });
    expect([line, { decision, danger }]).toEqual([line, verdict]);
  }
});
