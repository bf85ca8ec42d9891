# Keeps shells open so that their numbers can't pass to other programs, and ends their trees.
# A request is "VERB ID ARGUMENT"; an answer is "WORD ID" and what belongs to the word.
$ErrorActionPreference = 'Stop'
$held = @{}
$taskkill = Join-Path ([Environment]::SystemDirectory) 'taskkill.exe'
$epoch = New-Object DateTime 1970, 1, 1, 0, 0, 0, ([DateTimeKind]::Utc)

function Lock-Shell($id, $number) {
  $process = $null
  try {
    $process = [Diagnostics.Process]::GetProcessById([int]$number)
    # Asking for the handle opens it for good. As a method it throws, where the property would only be empty.
    [void]$process.get_Handle()
    $started = [long][Math]::Round(($process.get_StartTime().ToUniversalTime() - $epoch).TotalMilliseconds)
    $held[$id] = $process
    return "started $id $started"
  } catch {
    if ($process) { $process.Dispose() }
    return "gone $id"
  }
}

function Unlock-Shell($id, $endsTree) {
  $process = $held[$id]
  if ($process) {
    if ($endsTree) {
      # What a program writes to its error stream would otherwise stop the statement half way.
      $ErrorActionPreference = 'Continue'
      try { & $taskkill /PID $process.Id /T /F 2>&1 | Out-Null } catch { }
    }
    $held.Remove($id)
    $process.Dispose()
  }
  return "done $id"
}

while ($null -ne ($line = [Console]::In.ReadLine())) {
  $verb, $id, $argument = $line.Split(' ')
  try {
    if ($verb -eq 'hold') { $answer = Lock-Shell $id $argument } else { $answer = Unlock-Shell $id ($verb -eq 'kill') }
  } catch {
    $answer = "failed $id"
  }
  [Console]::Out.WriteLine($answer)
  [Console]::Out.Flush()
}
