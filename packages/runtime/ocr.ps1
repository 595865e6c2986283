# Reads the text in a picture with the recognition that Windows brings, without any network access.
#
#   powershell -NoProfile -ExecutionPolicy Bypass -File ocr.ps1 <picture>
#
# The first line written is LANG= and the language that was read, then comes one line for each line of text.
# Exit codes: 2 there is no such picture, 3 no language can be read (both write LANG= alone), 1 anything else.
# This file stays plain ASCII: Windows PowerShell reads a script without a byte-order mark in the local code page.

$ErrorActionPreference = 'Stop'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false

function Exit-WithoutText([int] $Code) {
    [Console]::Out.WriteLine('LANG=')
    exit $Code
}

if ($args.Count -eq 0 -or -not [System.IO.File]::Exists($args[0])) { Exit-WithoutText 2 }
$picture = [System.IO.Path]::GetFullPath($args[0])

# Naming a platform type once in this form makes it known to the rest of the script
Add-Type -AssemblyName System.Runtime.WindowsRuntime
$null = [Windows.Media.Ocr.OcrEngine, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Media.Ocr.OcrResult, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Globalization.Language, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Graphics.Imaging.BitmapDecoder, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Graphics.Imaging.SoftwareBitmap, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Storage.Streams.InMemoryRandomAccessStream, Windows.Foundation, ContentType = WindowsRuntime]
$null = [Windows.Storage.Streams.DataWriter, Windows.Foundation, ContentType = WindowsRuntime]

$asTask = [System.WindowsRuntimeSystemExtensions].GetMethods() | Where-Object {
    $_.Name -eq 'AsTask' -and $_.GetParameters().Count -eq 1 -and
    $_.GetParameters()[0].ParameterType.Name -eq 'IAsyncOperation`1'
} | Select-Object -First 1

function Wait-Operation($Operation, [type] $Result) {
    $task = $asTask.MakeGenericMethod($Result).Invoke($null, @($Operation))
    $task.GetAwaiter().GetResult()
}

$engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromUserProfileLanguages()
if ($null -eq $engine) {
    $english = New-Object Windows.Globalization.Language 'en-US'
    $engine = [Windows.Media.Ocr.OcrEngine]::TryCreateFromLanguage($english)
}
if ($null -eq $engine) { Exit-WithoutText 3 }

# Through memory: the platform's own file access refuses desktop programs most folders
$stream = New-Object Windows.Storage.Streams.InMemoryRandomAccessStream
$writer = New-Object Windows.Storage.Streams.DataWriter $stream
$writer.WriteBytes([System.IO.File]::ReadAllBytes($picture))
$null = Wait-Operation ($writer.StoreAsync()) ([uint32])
$null = Wait-Operation ($writer.FlushAsync()) ([bool])
$null = $writer.DetachStream()
$stream.Seek(0)

$decoder = Wait-Operation ([Windows.Graphics.Imaging.BitmapDecoder]::CreateAsync($stream)) ([Windows.Graphics.Imaging.BitmapDecoder])
$bitmap = Wait-Operation ($decoder.GetSoftwareBitmapAsync()) ([Windows.Graphics.Imaging.SoftwareBitmap])
$found = Wait-Operation ($engine.RecognizeAsync($bitmap)) ([Windows.Media.Ocr.OcrResult])

# Written directly: the shell's own output may wrap long lines
[Console]::Out.WriteLine('LANG=' + $engine.RecognizerLanguage.LanguageTag)
foreach ($line in $found.Lines) { [Console]::Out.WriteLine($line.Text) }
